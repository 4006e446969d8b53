import type { ToCome } from '#core/page/to-come.ts';

/** What the menu of a selection calls of features that may be absent: what leads there is left out then. */
interface Neighbours {
  /** Draws questions and answers as a table. */
  _qaOpen(text: string, threadKey: string, mail: { id: string; companyId: string; subject: string }): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
