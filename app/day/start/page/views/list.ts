/** The records, and the homes for sale, that a typed request asked for. */
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { card, empty, pill, row } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { type ListingRow, type Listings, type RecordList, startList, startListings } from '../../shared/records.ts';
import type { ViewState } from '../../shared/view.ts';
import { homePicture, rowsView, unreadView } from '../home/pieces.ts';
import { onAnswer } from '../stage/openers.ts';
import { addView } from '../stage/state.ts';

interface ListView extends ViewState {
  view: 'list';
  d?: RecordList;
  error?: string;
}
interface ListingsView extends ViewState {
  view: 'listings';
  d?: Listings;
  error?: string;
}

const chipsHtml = (chips: readonly string[]): Html | '' =>
  chips.length > 0 ? html`<p class="zvs-chips">${chips.map((chip) => pill(chip, 'muted'))}</p>` : '';

onAnswer('list', async ({ type, f: { buyers, sellers, ...filter } }, said): Promise<ListView> => {
  const answer = await ask(startList, { type, ...filter, ...(buyers && { buyers: '1' }), ...(sellers && { sellers: '1' }) });
  return { view: 'list', said, ...(answer.ok ? { d: answer } : { error: answer.error }) };
});
addView<ListView>('list', {
  draw({ d, said, error }) {
    if (!d) return unreadView(error ?? 'The list could not be read.', said);
    const { rows, total, plural, chips, sum } = d;
    const more =
      total > rows.length &&
      html`<p class="hint">The first ${rows.length} of ${total.toLocaleString('en-US')}. Say more to see fewer: a name, a place or an amount.</p>`;
    const about = html`${chipsHtml(chips)}${sum !== undefined && html`<p class="zvs-sum"><b class="num">${fullMoney(sum)}</b> <span class="muted">in all</span></p>`}${more}`;
    return rowsView(plural, rows, { about, count: total, none: 'Nothing on file fits that.' });
  },
});

function homeRow({ type, id, addr, town, price, status, beds, thumb }: ListingRow): Html {
  return row({
    mark: homePicture(thumb),
    title: addr,
    detail: [town, beds && `${beds} ${Number(beds) === 1 ? 'bed' : 'beds'}`, status].filter(Boolean).join(' · '),
    figure: price,
    press: call('_zvsRec', type, id),
  });
}

onAnswer('listings', async (_, said): Promise<ListingsView> => {
  const answer = await ask(startListings, { q: said });
  return { view: 'listings', said, ...(answer.ok ? { d: answer } : { error: answer.error }) };
});
addView<ListingsView>('listings', {
  draw({ d, said, error }) {
    if (!d) return unreadView(error ?? 'The list could not be read.', said);
    const { rows, total, chips } = d;
    const body = rows.length > 0 ? lateRows(rows, homeRow, 14) : empty({ text: 'No home on file fits that.' });
    return html`<h1 class="zvs-title">Homes for sale</h1>${chipsHtml(chips)}${card({ title: 'Homes', count: total, body })}`;
  },
});
