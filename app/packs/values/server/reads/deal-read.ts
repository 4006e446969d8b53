/**
 * Whether a home is a good deal, as a buyer would want it told; and once it has sold, whether it was one. Buyers read it on
 * their page, so the AI is given what anybody may know of the home, and nothing of the agent's own notes.
 */
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { ai } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { _drRatingsFrom, buyerPages, DR_RATINGS, listings } from '#packs/homes/server/door.ts';
import { BN_NUM } from '#packs/homes/shared/criteria.ts';
import type { Listing } from '#packs/homes/shared/home-records.ts';
import { isOnMarket } from '#packs/homes/shared/listing.ts';
import { turns } from '#zones/hub/server/door.ts';
import { askedPrice, type DealRead } from '../../shared/home-reads.ts';
import { homeReads } from '../door.ts';
import { figureLines, figuresOf } from './facts.ts';
import { subjectOf } from './homes.ts';
import { sayingOf } from './offer-read.ts';
import type { Checked } from './price-check.ts';

const freshMs = 14 * 86_400_000;
/** A price that was typed wrong is put right by then. */
const settlesMs = 4000;

const ratings = DR_RATINGS.map(
  ({ key, words }) => `"${key}": {"level": 1 (${words[0]}), 2 (${words[1]}) or 3 (${words[2]}), "why": one short sentence}`,
);
const system = `You judge a home for somebody who may buy it. Use the facts alone and invent nothing. Say nothing of who lives nearby or whom the home would suit. Answer with a JSON object: "headline" (one sentence), "summary" (two or three sentences), "good" and "watch" (lists of up to four short sentences) and "ratings": {${ratings.join(', ')}}. Leave out a rating that the facts don't support.`;

export function makeDealRead(
  app: App,
  priceCheck: (type: string, id: string, force: boolean) => Promise<Checked>,
): (type: string, id: string, mode: DealRead['mode'] | undefined, force: boolean) => Promise<DealRead> {
  return async (type, id, asked, force) => {
    const { property, offer } = await subjectOf(app, type, id);
    if (!offer) throw new Refusal('This home is not for sale, so there is no deal to judge.');
    const { listing } = offer;
    const mode = asked ?? (isOnMarket(listing) ? 'listing' : 'sold');
    const [kept, price] = [listing.dealRead, askedPrice(listing)];
    if (kept && !force && kept.mode === mode && kept.price === price && app.now() - Date.parse(kept.at) < freshMs) return kept;

    const { check } = property ? await priceCheck('property', property.id, false) : {};
    const sold = BN_NUM(listing.soldPrice);
    const prompt = [
      figureLines(listing, property, await figuresOf(app, listing, property, check)),
      mode === 'sold' ? `It sold${sold ? ` for ${fullMoney(sold)}` : ''}. Judge whether that was a good deal for the buyer.` : '',
    ].filter(Boolean);
    const about = { entityType: offer.type, entityId: listing.id };
    const said = await app
      .use(ai)
      ._aiGen({ task: 'analyze', kind: 'json', feature: 'deal read', system, prompt: prompt.join('\n\n'), ...about });
    if (!said.ok) throw new Refusal(said.error, { needsSetup: said.needsSetup });
    const answer = answerObject(said.text);
    const saying = sayingOf(prompt.join('\n'), BN_NUM(listing.listPrice) || sold || 0);
    const headline = saying.sentence(answer?.['headline'], 240);
    if (!answer || !headline) throw new Refusal('The AI gave no answer that could be read. Try again.');
    const read: DealRead = {
      at: new Date(app.now()).toISOString(),
      price,
      mode,
      headline,
      summary: saying.sentence(answer['summary'], 900),
      ratings: _drRatingsFrom(answer),
      good: saying.list(answer['good']),
      watch: saying.list(answer['watch']),
    };
    await app.store.patch(offer.type, listing.id, { dealRead: read } as object, { actor: 'system', reason: 'deal read' });
    app.use(buyerPages)._bzSoon(`a buyer’s read of ${firstText(listing, 'property', 'name')}`);
    return read;
  };
}

/** A home that is offered for another price is judged anew: its buyers read the judgement beside that price. */
export function followDeal(app: App, { action, table, record, previous, actor }: Write): void {
  const isJudged = action === 'update' && actor !== 'sync' && (record as Listing).dealRead?.mode === 'listing';
  const price = isJudged && askedPrice(record);
  if (!price || price === askedPrice(previous ?? {}) || !isOnMarket(record) || !app.use(listings).isOffered(table)) return;
  app.after('the buyer’s read of a home at its new price', settlesMs, () =>
    app
      .use(turns)('buyer’s reads', () => app.use(homeReads)._dealEval(table, record.id, 'listing', false))
      .catch((error: unknown) => app.log(`[deal-read] ${record.id}: ${reasonOf(error)}`)),
  );
}
