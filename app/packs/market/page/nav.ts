import { on } from '#core/page/handlers.ts';

/** Whether the Market page is there. */
export let _mktOn = false;

/** Adds the Market page with its place in the menu, or takes both away. */
export function _mktNavEnsure(isOn: boolean): void {
  _mktOn = isOn;
  on.ensurePage(
    {
      key: 'market',
      label: 'Market',
      icon: 'map',
      tables: ['neighbourhood'],
      open: async (place) => (await import('./patch/index.ts')).openMarket(place),
      refresh: async () => (await import('./patch/index.ts')).refreshMarketPage(),
    },
    isOn,
  );
}
