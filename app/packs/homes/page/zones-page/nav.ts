import { ensurePage } from '../own-pages.ts';

/** The page of buyers' and sellers' pages is there for as long as Rudi Zadus are a record type. */
export function _reZonesNavEnsure(isOn: boolean): void {
  ensurePage(
    {
      key: 're-zones',
      label: 'Zones',
      icon: 'globe',
      open: async (place) => (await import('./index.ts')).openZonesPage(place),
      refresh: async () => (await import('./index.ts')).refreshZonesPage(),
      tables: ['prospect_room', 'buyer_zone', 'showing_day'],
    },
    isOn,
  );
}
