/** The buyers whose saved search a home fits. */
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { empty, pill, row } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { registerSection } from '#core/page/sections.ts';
import { unreadFor } from '#core/page/unread-card.ts';
import type { Refused } from '#core/shared/route.ts';
import { namesakes } from '#book/records/shared/namesakes.ts';
import { listingBuyers, type MatchedBuyer, offMarket } from '../../shared/matches-routes.ts';
import { packCards } from '../../shared/pack-cards.ts';
import { _reIsCarried, _rePackOn } from '../gates.ts';
import { bandHead, bands, _lbFitBar, _lbWhyChips, searchesSaid } from './fit.ts';
import { _lbBarHtml, _lbHome } from './people-bar.ts';
import { ticksFor } from './ticks.ts';

export type MatchedBuyers = NonNullable<typeof listingBuyers.answer>;
declare module '#core/page/sections.ts' {
  interface CardContext {
    lb?: MatchedBuyers | Refused | undefined;
  }
}
const section = 'matched_buyers';

/** What a buyer did with a home, and whether it was mailed to them. */
function marksOf({ starred, requestedAt, sent }: MatchedBuyer): Html {
  const had = sent && pill(sent.status === 'sent' ? 'Emailed' : 'Held for review', 'muted');
  return html`${starred && pill('Starred it', 'amber')}${requestedAt && pill('Asked to see it', 'amber')}${had}`;
}

export function _lbRow(buyer: MatchedBuyer, scope: string, ticked?: ReadonlySet<string>, hasNamesake = false): Html {
  const { contactId, name, email, why } = buyer;
  const box = {
    type: 'checkbox',
    class: 'chk lb-chk',
    'data-cid': contactId,
    'data-email': email,
    'data-name': name,
    checked: ticked?.has(contactId),
    'aria-label': `Pick ${name}`,
    onchange: call('_lbOnCheck', scope),
  };
  return row({
    mark: html`<input${attributes(box)} />`,
    title: html`<span class="cut">${name}${hasNamesake && html` <span class="muted">${email}</span>`}</span>${marksOf(buyer)}`,
    detail: html`${_lbWhyChips(why)}`,
    ...(contactId && { press: call('_entityOpenLinked', 'contact', contactId) }),
  });
}

export function _lbHtml(answer: MatchedBuyers | Refused | null | undefined, scope = '#lbWrap'): Html {
  // Nobody buys what is sold.
  if (answer?.ok === false && answer.error === offMarket) return empty({ text: offMarket });
  if (!answer?.ok) return unreadFor('Could not score this home.', section);
  const { searches, counts, rows } = answer;
  if (!searches) {
    const text = html`<span>No buyer profiles on file yet. Fill in a buyer’s <b>Buyer Profile</b> card and they are scored against this home from then on.</span>`;
    return empty({ text });
  }
  if (!rows.length) {
    const why = 'Price, rooms and area are what move the score — open a buyer’s search to see what they asked for.';
    return empty({ text: html`<span>None of your ${searchesSaid(searches)} fits this home. ${why}</span>` });
  }
  const ticked = ticksFor(
    scope,
    answer.listingId,
    rows.map(({ contactId }) => contactId),
  );
  const sameName = namesakes(rows, ({ name }) => name);
  const groups = bands.map((band) => {
    const ofBand = rows.filter(({ fit }) => fit === band);
    return (
      ofBand.length > 0 &&
      html`${bandHead(band, ofBand.length)}${lateRows(ofBand, (buyer) => _lbRow(buyer, scope, ticked, sameName.has(buyer)))}`
    );
  });
  return html`${_lbBarHtml(scope)}${_lbFitBar(counts, searches)}${groups}`;
}

async function load(type: string, id: string): Promise<MatchedBuyers | Refused | undefined> {
  if (!id || !(await _rePackOn()).zones) return undefined;
  if (type !== 'property') return _reIsCarried(type) ? ask(listingBuyers, { id }) : undefined;
  // A property that is not for sale has no price to judge.
  const answer = await ask(listingBuyers, { property: id });
  return answer.ok ? answer : undefined;
}

packCards.add(section);
registerSection({
  type: section,
  label: 'Matched Buyers',
  desc: 'Whose saved search this home fits, how well, and what they have been sent',
  category: 'core',
  defaultSize: { w: 7, h: 4 },
  fits: ['carried', 'property'],
  tables: ['buyer_need', 'scheduled_email'],
  loadEntity: async ({ type, id }) => ({ lb: await load(type, id) }),
  count: ({ lb }) => (lb?.ok && lb.rows.length) || undefined,
  renderEntity: ({ lb }) => (lb ? html`<div id="lbWrap">${_lbHtml(lb)}</div>` : ''),
  afterRender({ lb, type, id }) {
    if (lb?.ok) _lbHome(lb.type, lb.listingId);
    else _lbHome(type, id);
  },
});
