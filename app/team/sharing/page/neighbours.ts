import type { ToCome } from '#core/page/to-come.ts';

/** What the shares of a record call of other features; it is left out where it is missing. */
interface Neighbours {
  openShareAccountModal(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
