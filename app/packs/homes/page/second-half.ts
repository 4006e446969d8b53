import { call, element, expose, later, type LaterOf, type Loader, loader, on, wrap } from '#core/page/handlers.ts';
import { addToHead } from '#core/page/head-actions.ts';
import { button } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { addHeadings } from '#book/imports/shared/column-names.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { homeHeadings, passedOn } from '../shared/headings.ts';
import { packCards } from '../shared/pack-cards.ts';
import { isTickedOff } from '../shared/transaction.ts';
import { _findBriefHtml } from './find/brief.ts';
import * as handlers from './handlers.ts';
import './matches/page.ts';
import { listingCode } from './listing/cards.ts';
import './photos/card.ts';
import './seller-card/card.ts';
import type { ZoneInHand } from './zone-card/in-hand.ts';

const start: Loader<typeof import('./start/index.ts')> = loader(() => import('./start/index.ts'));
const find: Loader<typeof import('./find/index.ts')> = loader(() => import('./find/index.ts'));

const zones: Loader<typeof import('./zones-page/index.ts')> = loader(() => import('./zones-page/index.ts'));
const ofZones = ['_reContactHomeZone', '_reZoneDelete', '_reZonesLoad', '_reZonesPaintRooms'] as const;
const ofStart = ['_bzAfterPublish', '_bzPrepareCovers', '_bzTemplateReset', '_bzTemplateSave', '_zvsZoneOpen', '_zaZone'] as const;

type Handlers = typeof handlers;
interface Own
  extends
    Handlers,
    LaterOf<typeof start, (typeof ofStart)[number]>,
    LaterOf<typeof find, '_findSend'>,
    LaterOf<typeof listingCode, '_faqClipOpen'>,
    LaterOf<typeof zones, (typeof ofZones)[number]> {
  _findBriefHtml: typeof _findBriefHtml;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
expose({
  ...later(start, ofStart),
  ...later(find, ['_findSend']),
  ...later(listingCode, ['_faqClipOpen']),
  ...later(zones, ofZones),
  _findBriefHtml,
});

for (const [type, headings] of Object.entries(homeHeadings)) addHeadings(type, headings, passedOn[type]);

on._zvsWizard({ key: 'find_home', load: async () => (await find()).findHome });

on._zvsAction('open_house', async ({ id = '', who }) => (await start()).openOh(id, who));
on._zvsAction('add_buyer', async ({ who }) => (await start()).openAp('buyer', who));
on._zvsAction('add_seller', async ({ who }) => (await start()).openAp('seller', who));
on._zvsAction('seller_page', async ({ who, id }) => (await start()).openSeller(who, id));
on._zvsAction('zones', () => on.goPanel('re-zones'));
on._zvsAction('seller_pages', async () => (await start()).openSellerPages());
on._zvsAction('matches', async ({ id = '' }) => (await start()).openMatches(id));
on._zvsAction('buyers', async ({ id = '' }) => (await start()).openLBuyers(id));
on._zvsAction('zone', async ({ zoneId = '' }) => (await start()).openZone(zoneId));
on._zvsAction('zone_for', async ({ id = '', who = '' }) => (await start()).zoneFor(id, who));
on._zvsAction('home_zone', async ({ who }) => (await start()).newZone(who));
on._zvsAnswers('mboard', async (_, said) => (await start()).readBoard(said));
on._zvsOpens('buyer_zone', async (id, options) => (await start()).openZone(id, options));

// A buyer's page has no record page of its own, except where it can't be shown.
wrap('_openEntityPage', 'homes', (before) => async (type, id, ...more) => {
  if (type !== 'buyer_zone') return before(type, id, ...more);
  const { takeOnce, _zvsZoneOpen } = await start();
  await (takeOnce(id) ? before(type, id, ...more) : _zvsZoneOpen(id));
});

// Whoever changes a listing may not think of the open houses that go with it.
wrap('onEvent', 'open houses', (before) => (event) => {
  before(event);
  if (event.type !== 'open_houses_followed' || !document.hasFocus() || on._zvSplitFrame) return;
  const { ids, home, isOff } = event;
  const [it, them] = isOff ? ['Open house called off', 'open houses called off'] : ['Open house is on again', 'open houses are on again'];
  const open = { actionLabel: 'Open it', onclickJs: call('_openEntityPage', 'open_house', ids[0]!) };
  on.showToast({
    kind: 'info',
    title: ids.length === 1 ? it : `${ids.length} ${them}`,
    msg: `${home || 'The home'} is ${isOff ? 'off the market' : 'for sale again'}.`,
    ...(ids.length === 1 && open),
  });
});

declare module '#core/page/sections.ts' {
  interface CardContext {
    buyerZone?: ZoneInHand | undefined;
  }
}
registerSection({
  type: 'buyer_zone_page',
  label: 'Their page',
  desc: 'Who may open it, how far they are, what they asked, and its editor',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 7, h: 5 },
  fits: ['buyer_zone'],
  loadEntity: async ({ id }) => ({ buyerZone: await (await start()).loadCard(id) }),
  renderEntity: ({ buyerZone }) => (buyerZone && start.loaded?.cardHtml(buyerZone)) || '',
});
packCards.add('buyer_zone_page');

// The editor of a buyer's page stands in that page. The builder holds one zone at a time, so it makes way for any other.
wrap('_roomOpen', 'homes', (before) => async (id, type, options = {}) => {
  if (type === 'buyer_zone' && !options.mount) {
    (await start()).openAfresh();
    return on._zvsZoneOpen(id, { tab: 'edit' });
  }
  // A seller's page is made from the listing, on the start page.
  if (type === 'seller_zone') {
    if (!(await on._zvsWizCtx().come())) return;
    return (await start()).openSeller('', id);
  }
  const { mountId, park } = start.loaded ?? {};
  if (options.mount !== mountId) park?.();
  return before(id, type, options);
});

on._rcDeadlineMet((field, record) => isTickedOff(record, field));
on._edtFollow(() => on._reZonesNavEnsure(on._reZonesOn()));
addToHead(({ type, id, record }) =>
  type === 'contact' && on._reZonesOn()
    ? button({ label: 'Rudi Zadu', icon: 'home', small: true, press: call('_reContactHomeZone', id, displayName(type, record)) })
    : '',
);
addToHead(({ type, id, record }) =>
  type === 'offer' && /accept/i.test(firstText(record, 'offerStatus'))
    ? button({ label: 'Contract', icon: 'handshake', small: true, press: call('_offerContract', id, element) })
    : '',
);
addToHead(({ type, id }) =>
  type === 'buyer_zone' ? button({ label: 'Edit the page', icon: 'globe', small: true, press: call('_roomOpen', id, type, {}) }) : '',
);
