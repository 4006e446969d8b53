/** A further tab of the Market page, for what belongs to the same homes. */
export interface MarketTab {
  key: string;
  label: string;
  /** Draws the tab into its place, each time it is shown. */
  open(place: HTMLElement): unknown;
}
export const marketTabs: Map<string, MarketTab> = new Map();

/** Adds a tab; call it from your `second-half.ts`. */
export function _mktTab(tab: MarketTab): void {
  marketTabs.set(tab.key, tab);
}
