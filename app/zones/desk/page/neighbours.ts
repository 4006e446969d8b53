import type { ToCome } from '#core/page/to-come.ts';

/** What the Shares page calls of other features; it is left out where it is missing. */
interface Neighbours {
  _zvZonesForMeDraw(): unknown;

  _reZonesPaintRooms(): unknown;
  _reZonesLoad(): unknown;

  _evtZoneNew(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
