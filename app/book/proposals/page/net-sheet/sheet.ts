/** A listing's two cards: what its seller walks away with, and the offers side by side. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, facts, field, figure, iconButton, pill, row } from '#core/page/kit.ts';
import { type CardContext, registerSection, type Section } from '#core/page/sections.ts';
import { showToast } from '#core/page/toast.ts';
import { unread } from '#core/page/unread-card.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import { _pipeNum, fmtAmount } from '#book/deals/shared/money.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import {
  askingPrice,
  assumptionLabels,
  creditsOf,
  type DealMoney,
  dealMoney,
  type NetSheet,
  openContingencies,
  saveNetSheet,
  sellerNet,
} from '../../shared/net-sheet.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    dm?: DealMoney;
  }
}

export async function loadSheet({ type, id }: Pick<CardContext, 'type' | 'id'>): Promise<{ dm?: DealMoney }> {
  const answer = await ask(dealMoney, { type: tableName(type), id });
  return answer.ok ? { dm: answer } : {};
}

function outcome({ record }: DealMoney): Html {
  const sheet = record.netSheet ?? {};
  const price = sheet.price ?? askingPrice(record);
  const { commission, escrow, transfer, net } = sellerNet(price, sheet);
  const others = price - commission - escrow - transfer - net;
  const costs = Object.entries({ Commission: commission, 'Escrow, title': escrow, 'Transfer tax': transfer, 'Payoff, other': others });
  return facts([
    ['Sale price', figure(fmtAmount(price))],
    ...costs.map(([name, cost]): [string, Html] => [name, figure(fmtAmount(-cost), 'muted')]),
    ['Seller’s net', html`<b>${figure(fmtAmount(net), net < 0 ? 'late' : '')}</b>`],
  ]);
}

/** As people write it; to the last digit, for a tax may be 1.1275 per 1,000. */
const typed = (amount: number | undefined): string | undefined => amount?.toLocaleString('en-US', { maximumFractionDigits: 6 });

function sheetBox(type: string, dm: DealMoney): Html {
  const { id, netSheet = {} } = dm.record;
  const cell = ([key, label]: [string, string]): Html => {
    const placeholder = (key === 'price' && askingPrice(dm.record).toLocaleString('en-US')) || '0';
    const more = { id: `dm-${key}`, 'data-nsk': key, class: 'num', inputmode: 'decimal', placeholder };
    return field({ label, over: true, value: typed(netSheet[key as keyof NetSheet]), change: call('_dmSave', type, id, element), more });
  };
  return html`<div data-dm><div class="form">${Object.entries({ price: 'Sale price', ...assumptionLabels }).map(cell)}</div><div data-dmnet>${outcome(dm)}</div></div>`;
}

/** The best net first. An offer's own credits stand in place of those that the sheet assumes. */
function comparison(type: string, { record, offers }: DealMoney): Html {
  if (!offers.length)
    return empty({
      text: 'No offer yet.',
      action: button({ label: 'Record an offer', small: true, press: call('_dmNewOffer', type, record.id) }),
    });
  const netOf = (offer: AnyRecord): number => {
    const price = _pipeNum(offer['offerAmount']);
    return sellerNet(price, { ...record.netSheet, sellerCredits: creditsOf(offer, price) }).net;
  };
  const isOut = (offer: AnyRecord): boolean => /reject|withdr|expired|declin|fell/i.test(firstText(offer, 'offerStatus'));
  const ranked = offers.toSorted((a, b) => Number(isOut(a)) - Number(isOut(b)) || netOf(b) - netOf(a));
  const offerRow = (offer: AnyRecord, at: number): Html => {
    const open = openContingencies(offer);
    const closes = nearDay(offer['closingDateRequested']);
    const terms = [
      firstText(offer, 'offerStatus'),
      firstText(offer, 'financingType'),
      closes && `closes ${closes}`,
      open && (open.length ? `subject to ${open.join(', ')}` : 'no contingencies'),
    ];
    return row({
      title: html`<span class="cut">${firstText(offer, 'buyer', 'name')}</span>${at === 0 && ranked.length > 1 && !isOut(offer) && pill('Best net', 'green')}`,
      figure: `nets ${fmtAmount(netOf(offer))}`,
      detail: terms.filter(Boolean).join(' · '),
      detailFigure: `offers ${fmtAmount(offer['offerAmount'])}`,
      press: call('_entityOpenLinked', 'offer', offer.id),
    });
  };
  return html`${ranked.map(offerRow)}`;
}

/** Saves a changed line. The sheet's lines stay as they are, for the next is being typed by now; the figures follow. */
export async function _dmSave(type: string, id: string, changed: HTMLInputElement): Promise<void> {
  const box = changed.closest('[data-dm]');
  const netSheet = { [changed.dataset['nsk'] ?? '']: changed.value };
  const answer = await ask(saveNetSheet, { type: tableName(type), id, netSheet });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Net sheet', msg: answer.error || 'could not save' });
  const { dm } = await loadSheet({ type, id });
  if (!dm) return;
  for (const place of box?.querySelectorAll('[data-dmnet]') ?? []) place.innerHTML = outcome(dm).text;
  for (const place of document.querySelectorAll(`[data-dmcmp="${CSS.escape(id)}"]`)) place.innerHTML = comparison(type, dm).text;
}

const ofListings: Partial<Section> = {
  category: 'core',
  scope: 'record',
  provenance: 'core',
  fits: ['on_market', 'listing', 'carried'],
  loadEntity: loadSheet,
};

registerSection({
  ...ofListings,
  type: 'net_sheet',
  label: 'Seller net sheet',
  desc: 'What the seller walks away with at a price',
  defaultSize: { w: 5, h: 5 },
  tables: ['offer'],
  renderEntity: ({ type, dm }) => (dm ? sheetBox(type, dm) : unread('The net sheet', 'net_sheet')),
});

registerSection({
  ...ofListings,
  type: 'offer_compare',
  label: 'Offers',
  desc: 'The offers on a listing, by what each leaves the seller',
  defaultSize: { w: 7, h: 4 },
  tables: ['offer'],
  count: ({ dm }) => dm?.offers.length || undefined,
  headerActions: (context) =>
    on._isMirror(context)
      ? ''
      : iconButton({ label: 'Record an offer', icon: 'plus', small: true, press: call('_dmNewOffer', context.type, context.id) }),
  renderEntity: ({ type, id, dm }) =>
    dm ? html`<div data-dmcmp="${id}">${comparison(type, dm)}</div>` : unread('The offers', 'offer_compare'),
});
