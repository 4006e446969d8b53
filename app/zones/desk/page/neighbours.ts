import type { ToCome } from '#core/page/to-come.ts';

/** What the Shares page calls of other features; it is left out where it is missing. */
interface Neighbours {
  _reZonesPaintRooms(): unknown;
  _reZonesLoad(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
