import type { ToCome } from '#core/page/to-come.ts';

/** What the cards of people call of other features. Each may be absent: what leads there is left out then. */
interface Neighbours {
  /** Closes what the duplicates flow shows beside its own dialog. */
  _roomCloseMini(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
