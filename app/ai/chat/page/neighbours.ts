import type { ToCome } from '#core/page/to-come.ts';

/** What the chat calls of features that may be absent: the step is left out then. */
interface Neighbours {
  /** Opens the page of a buyer's zone at a moment. */
  _zaZone(id: string, at?: string): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
