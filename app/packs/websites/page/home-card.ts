import { on } from '#core/page/handlers.ts';

const entry = {
  label: 'Website',
  sub: 'Build and publish your site',
  icon: 'monitor',
  slot: { kind: 'link', panel: 'website', lbl: 'Website' },
  panel: { kind: 'navbtn', nav: 'website', label: 'Website' },
};

/** Offers the builder among the home page's cards, while its pack is on. */
export function joinHome(): void {
  const home = window as { _dashCatalogExtra?: () => object[] };
  const earlier = home._dashCatalogExtra;
  home._dashCatalogExtra = () => {
    let entries: object[] = [];
    try {
      entries = earlier?.() ?? [];
    } catch (error) {
      console.warn('[website] what others offer for the home page:', error);
    }
    return on._packPageOn('website') ? [...entries, entry] : entries;
  };
}
