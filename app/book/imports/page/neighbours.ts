import type { ToCome } from '#core/page/to-come.ts';

/** What the imports call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  _emlRevealImported(id: string, hint?: string): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
