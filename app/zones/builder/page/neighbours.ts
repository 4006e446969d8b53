import type { ToCome } from '#core/page/to-come.ts';

/** What the builder calls of what is still to come; it is left out where it is missing. */
interface Neighbours {
  /** Makes the covers of a buyer's page again; `afresh` drops the draft that is in hand. */
  _bzPrepareCovers(zoneId: string, afresh: boolean): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
