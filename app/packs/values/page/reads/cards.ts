import { ask } from '#core/page/ask.ts';
import { html } from '#core/page/html.ts';
import { registerSection, type CardContext, type Section } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { noRecord, oneRecord } from '#book/records/shared/record-routes.ts';
import { packCards } from '#packs/homes/shared/pack-cards.ts';
import type { Listing, Property } from '#packs/homes/shared/home-records.ts';
import { isOnMarket, propertyIdOf } from '#packs/homes/shared/listing.ts';
import { standingOffer, type PriceCheck } from '../../shared/home-reads.ts';
import { _drHtml, _drState, _ofHtml, _ofState, hold } from './written.ts';
import { _pcHtml, holdCheck } from './price.ts';
import './reads.css';

declare module '#core/page/sections.ts' {
  interface CardContext {
    priceCheck?: PriceCheck | undefined;
    priceUnread?: boolean;
  }
}

/** A record may show on two pages at once, each with its own card. */
const keyOf = ({ type, id, _idp = '' }: CardContext): string => `${_idp}${type}_${id}`;

function add(section: Section): void {
  packCards.add(section.type);
  registerSection({ category: 'core', provenance: 'core', ...section });
}

add({
  type: 'offer_read',
  label: 'What to offer',
  desc: 'An opening price, a target and where to stop, with the reasons',
  defaultSize: { w: 7, h: 4 },
  fits: ['carried'],
  recordFields: ['offerRead'],
  renderEntity(context) {
    const { type, id, record } = context;
    const key = keyOf(context);
    hold(_ofState, key, type, id, (record as unknown as Listing).offerRead);
    const { offerRead } = record as unknown as Listing;
    const isOther = offerRead && isOnMarket(record) && !standingOffer(record as unknown as Listing);
    return html`${isOther && html`<p class="hint" role="status">Its price has changed since this was worked out.</p>`}
      <div id="ofBody_${key}">${_ofHtml(key)}</div>`;
  },
});
add({
  type: 'deal_read',
  label: 'Is it a good deal?',
  desc: 'The listing as a buyer reads it, rated',
  defaultSize: { w: 7, h: 4 },
  fits: ['carried'],
  recordFields: ['dealRead'],
  renderEntity(context) {
    const { type, id, record } = context;
    const key = keyOf(context);
    hold(_drState, key, type, id, (record as unknown as Listing).dealRead);
    return html`<div id="drBody_${key}">${_drHtml(key)}</div>`;
  },
});
add({
  type: 'price_check',
  label: 'Price check',
  desc: 'The price beside what sold around the home',
  defaultSize: { w: 5, h: 4 },
  fits: ['carried', 'property'],
  tables: ['property'],
  recordFields: ['priceCheck'],
  async loadEntity({ type, record }) {
    if (type === 'property') return { priceCheck: (record as unknown as Property).priceCheck };
    const home = propertyIdOf(record);
    const answer = home ? await ask(oneRecord, { type: 'property', id: home }) : undefined;
    if (answer?.ok) return { priceCheck: (answer.record as unknown as Property).priceCheck };
    return { priceUnread: answer !== undefined && answer.error !== noRecord };
  },
  renderEntity(context) {
    if (context.priceUnread) return unread('The price check', 'price_check');
    const key = keyOf(context);
    holdCheck(key, context.type, context.id, context.priceCheck);
    return html`<div id="pcBody_${key}">${_pcHtml(key)}</div>`;
  },
});
