import { call, expose, later, loader, on, type LaterOf, type Loader } from '#core/page/handlers.ts';
import { addToHead } from '#core/page/head-actions.ts';
import { html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { propertyIdOf } from '#packs/homes/shared/listing.ts';
import { packCards } from '#packs/homes/shared/pack-cards.ts';
import * as handlers from './handlers.ts';

const county: Loader<typeof import('./county/index.ts')> = loader(() => import('./county/index.ts'));
const hood: Loader<typeof import('./hood/index.ts')> = loader(() => import('./hood/index.ts'));
const postcards: Loader<typeof import('./postcards/index.ts')> = loader(() => import('./postcards/index.ts'));

type Handlers = typeof handlers;
interface Own extends Handlers, LaterOf<typeof county, '_reCtyOpen' | '_reCtyLine'>, LaterOf<typeof postcards, '_mlrOpen'> {}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
expose({ ...later(county, ['_reCtyOpen', '_reCtyLine']), ...later(postcards, ['_mlrOpen']) });

// It comes with the other pages of this line of work.
on._edtFollow(() => on._mktNavEnsure(on._reZonesOn()));

addToHead(({ type, id }) =>
  on._mktOn && on._reIsCarried(type)
    ? button({ label: 'Postcards', icon: 'mail', small: true, press: call('_mlrOpen', { listingId: id }) })
    : '',
);

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** The home whose neighbourhood is shown; empty where a listing names none. */
    hoodOf?: string;
  }
}
packCards.add('neighbourhood');
registerSection({
  type: 'neighbourhood',
  label: 'Neighborhood',
  desc: 'What sold around the home by public records, and who lives there',
  category: 'core',
  defaultSize: { w: 7, h: 6 },
  fits: ['property', 'carried'],
  async loadEntity({ type, id, record }) {
    await hood();
    return { hoodOf: type === 'property' ? id : propertyIdOf(record) };
  },
  headerActions: ({ hoodOf }) =>
    hoodOf ? iconButton({ label: 'Read the county again', icon: 'refresh', small: true, press: call('_nbhLoad', hoodOf, true) }) : '',
  renderEntity: ({ hoodOf }) => (hoodOf && hood.loaded ? html`<div id="nbh_${hoodOf}">${hood.loaded.hoodHtml(hoodOf)}</div>` : ''),
  afterRender({ hoodOf }) {
    if (hoodOf) hood.loaded?.readOnce(hoodOf);
  },
});
