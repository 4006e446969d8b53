import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { linksChanged } from '#core/shared/records.ts';
import { companyDealRatings, type DealRating } from '#outreach/engagement/shared/relationship-routes.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { type LinkEntry, recordDeals, recordLinks } from '#book/records/shared/link-routes.ts';
import { roomOf, type RoomView } from '#team/sharing/shared/room-view.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { dealRow, inOrder } from './deal-row.ts';
import { _oppEditingId, inlineForm } from './inline-edit.ts';
import { catalogFor, moneyStrip } from './money-strip.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Absent when they could not be read. */
    opportunities?: readonly LinkEntry[];
    dealRatings?: { readonly [dealId: string]: DealRating };
    /** The names of the products, where the money strip needs them. */
    productCatalog?: readonly string[];
  }
}

/** An account and a person know their deals by themselves; other records are linked to theirs. */
async function readDeals({ type, id }: CardContext): Promise<LinkEntry[] | undefined> {
  const answer = type === 'company' || type === 'contact' ? await ask(recordDeals, { id, type }) : await ask(recordLinks, { id });
  return answer.ok ? answer.links.filter(({ entityType }) => entityType === 'opportunity') : undefined;
}

async function readRatings({ type, id, record }: CardContext): Promise<{ [dealId: string]: DealRating }> {
  if (type !== 'company') return {};
  const answer = await ask(companyDealRatings, {
    companyId: firstText(record, 'companyId', 'id') || id,
    name: firstText(record, 'companyName', 'name'),
  });
  return answer.ok ? Object.fromEntries(answer.deals.map((deal) => [deal.id, deal])) : {};
}

function addButton(press: Call): Html {
  return button({ label: '+ Add opportunity', small: true, press });
}

function sharedDeals({ room, shared }: RoomView, none: string): Html {
  const deals = shared.filter(({ entityType }) => entityType === 'opportunity');
  const rows = deals.map(({ payload = {}, label }) => {
    const [name, amount] = [firstText(payload, 'name') || label, payload['value'] || payload['amount']];
    return dealRow({ id: '', ...payload, name, amount } as Opportunity, undefined, true);
  });
  const add = addButton(call('_roomOppAdd', room.id));
  return rows.length ? html`${rows}<div class="card-foot">${add}</div>` : empty({ text: none, action: add });
}

const listIds: { readonly [recordType: string]: string } = { company: 'companyOppList', contact: 'contactOppList' };

/** The deals of a record, the one that is being edited as a form. */
export function renderContactOpps(deals: readonly Opportunity[], ratings: CardContext['dealRatings'] = {}, isReadOnly = false): Html {
  return lateRows(
    deals.map((deal) => [deal, ratings[deal.id]] as const),
    ([deal, rating]) => (deal.id === _oppEditingId ? inlineForm(deal) : dealRow(deal, rating, isReadOnly)),
    _oppEditingId ? Infinity : undefined,
  );
}

registerSection({
  type: 'opportunities',
  label: 'Opportunities',
  desc: 'The deals of the record, how far they are and what they are worth',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 4 },
  tables: ['opportunity', linksChanged],
  async loadEntity(context) {
    const [opportunities, dealRatings] = await Promise.all([readDeals(context), readRatings(context)]);
    const productCatalog = await catalogFor(opportunities?.map(({ record }) => record as Opportunity) ?? []);
    return { ...(opportunities && { opportunities }), dealRatings, productCatalog };
  },
  count: ({ opportunities }) => opportunities?.length || undefined,
  headerActions: ({ mode, type, id, ...context }) =>
    mode === 'room' || on._isMirror(context)
      ? ''
      : iconButton({ label: 'Add an opportunity', icon: 'plus', small: true, press: call('_entityAddOpp', type, id) }),
  renderEntity(context) {
    const room = context.mode === 'room' ? roomOf(context) : undefined;
    if (room) return sharedDeals(room, 'No opportunities shared yet.');
    const { opportunities, dealRatings, type, id } = context;
    if (!opportunities) return unread('Opportunities', 'opportunities');
    const isReadOnly = on._isMirror(context);
    const deals = inOrder(opportunities.map(({ record }) => record as Opportunity));
    if (!deals.length)
      return empty({ text: 'No opportunities linked yet.', ...(!isReadOnly && { action: addButton(call('_entityAddOpp', type, id)) }) });
    return html`<div id="edArrSum">${moneyStrip(deals, context.productCatalog)}</div><div${attributes({ id: listIds[type] })}>${renderContactOpps(deals, dealRatings, isReadOnly)}</div>`;
  },
  renderRoom(context) {
    const room = roomOf(context);
    return room ? sharedDeals(room, 'No opportunities yet.') : '';
  },
});
