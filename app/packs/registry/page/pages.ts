import { on } from '#core/page/handlers.ts';
import { panel, panelOf, type Panel } from '#core/page/panels.ts';

/** The pages that packs switch on, by the name of what they switch on. */
const pages = new Map<string, Panel>();
let switchedOn: ReadonlySet<string> = new Set();
const known = Promise.withResolvers<void>();

function offer(): void {
  const news = [...pages].filter(([feature, { key }]) => switchedOn.has(feature) && !panelOf(key));
  for (const [, page] of news) {
    const { key: id, label, icon } = page;
    panel(page);
    if (!on._navItems.some((item) => item.id === id)) on._navItems.push({ id, label, icon, hidden: false, bar: 'top' });
  }
  if (news.length) on.applyNav();
}

export function takeSwitchedOn(features: readonly string[]): void {
  switchedOn = new Set(features);
  offer();
  known.resolve();
}

/** Whether the user has switched a page on that comes as a pack. */
export function _packPageOn(feature: string): boolean {
  return switchedOn.has(feature);
}

/** Gives the app a page that stands in the menus once its pack is on. */
export function _packPage(feature: string, page: Panel): void {
  pages.set(feature, page);
  offer();
}

/** Opens such a page, also when the app has only just started and doesn't know yet that it is on. */
export async function _packPageOpen(feature: string): Promise<void> {
  await known.promise;
  const page = pages.get(feature);
  if (page) await on.goPanel(page.key);
}
