/**
 * What to offer for a home: the figures are worked out here, and the AI, where there is one, says the why in words. These
 * reach the buyers by mail, so it is given nothing of the agent's own notes.
 */
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { counted } from '#core/shared/counted.ts';
import { ai } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { text } from '#book/records/shared/first-text.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { isOnMarket } from '#packs/homes/shared/listing.ts';
import type { OfferRead } from '../../shared/home-reads.ts';
import { figureLines, figuresOf, type HomeFigures } from './facts.ts';
import { subjectOf } from './homes.ts';
import type { Checked } from './price-check.ts';

const freshMs = 7 * 86_400_000;
const between = (low: number, value: number, high: number): number => Math.min(high, Math.max(low, value));
const round = (price: number): number => Math.round(price / 500) * 500;

type Prices = Pick<
  OfferRead,
  'listPrice' | 'opening' | 'openingPct' | 'target' | 'targetPct' | 'walkAway' | 'walkAwayPct' | 'stance' | 'confidence'
>;

/** From -1, where the buyer has the upper hand, to 1, where the seller has. */
export function pressureOf({ daysOnMarket, cut, askedToSee, starred }: HomeFigures): number {
  const byAge = daysOnMarket === undefined ? 0 : daysOnMarket <= 7 ? 0.7 : daysOnMarket <= 21 ? 0.3 : daysOnMarket <= 60 ? -0.2 : -0.7;
  return between(-1, byAge - (cut ? 0.3 : 0) + (askedToSee >= 3 ? 0.3 : 0) + (starred >= 5 ? 0.2 : 0), 1);
}

export function offerPrices(figures: HomeFigures): Prices {
  const { listPrice, check } = figures;
  const pressure = pressureOf(figures);
  // A few sales can't tell that a home is worth a quarter less than its seller thinks.
  const worth = check?.expected ? between(listPrice * 0.85, check.expected, listPrice * 1.1) : listPrice;
  // Nobody opens above the list price, and only a sought-after home is worth aiming above it.
  const push = Math.max(0, pressure);
  const target = round(Math.min(((worth + listPrice) / 2) * (1 + pressure * 0.015), listPrice * (1 + push * 0.03)));
  const opening = round(Math.min(target * (0.965 + pressure * 0.025), listPrice));
  const walkAway = Math.max(target, round(Math.min(Math.max(worth, target) * (1.01 + push * 0.02), listPrice * (1.03 + push * 0.04))));
  const percent = (price: number): number => Math.round((price / listPrice - 1) * 1000) / 10;
  return {
    listPrice,
    opening,
    openingPct: percent(opening),
    target,
    targetPct: percent(target),
    walkAway,
    walkAwayPct: percent(walkAway),
    stance: pressure >= 0.4 ? 'seller' : pressure <= -0.4 ? 'buyer' : 'even',
    confidence: !check ? 'low' : check.n >= 8 ? 'high' : 'medium',
  };
}

type Words = Pick<OfferRead, 'headline' | 'why' | 'leverage' | 'risks' | 'terms'>;

/** The words where no AI is set up or it fails: what the figures say, one sentence each. */
export function plainWords({ daysOnMarket, cut, check, asking, askedToSee }: HomeFigures, prices: Prices): Words {
  const why: string[] = [];
  const [leverage, risks]: [string[], string[]] = [[], []];
  if (check) {
    const side = check.offBy > 1 ? `${check.offBy}% over` : check.offBy < -1 ? `${-check.offBy}% under` : 'in line with';
    why.push(
      `${counted(check.n, 'sale')} around it put such a home at about ${fullMoney(check.expected)}; the list price is ${side} that.`,
    );
  } else why.push('Too few sales around it are known, so the list price is the only measure.');
  if (asking.n >= 3 && asking.own && asking.perSqft) {
    const dearer = asking.own > asking.perSqft;
    (dearer ? leverage : risks).push(`Others near it ask ${fullMoney(asking.perSqft)} a square foot, this one ${fullMoney(asking.own)}.`);
  }
  if (daysOnMarket !== undefined)
    (daysOnMarket > 30 ? leverage : risks).push(
      daysOnMarket ? `It has been for sale for ${counted(daysOnMarket, 'day')}.` : 'It came on the market today.',
    );
  if (cut) leverage.push(`The price came down by ${fullMoney(cut)} already.`);
  if (askedToSee >= 3) risks.push(`${askedToSee} buyers asked to see it.`);
  const terms = ['Keep the inspection in the offer, with a short deadline.', 'Send the pre-approval letter with it.'];
  return { headline: `Open at ${fullMoney(prices.opening)} and aim for ${fullMoney(prices.target)}.`, why, leverage, risks, terms };
}

const system = `You advise a buyer's agent on an offer for a home. The prices are worked out already and stand: never give others. From the facts alone, answer with a JSON object: "headline" (one sentence), and the lists "why" (why these numbers), "leverage" (what favours the buyer), "risks" (what favours the seller) and "terms" (terms that matter here), each of up to four short sentences. Invent nothing, and say nothing of who lives nearby.`;
const amountsIn = (words: string): number[] =>
  (words.match(/\$\s?\d[\d.,]*(?:\s?(?:k|m|thousand|million)\b)?/gi) ?? []).flatMap((one) => readAmount(one.replace(/[.,]+$/, '')) ?? []);

/**
 * What a model says of a home, without its marks. Buyers read it, so a sentence that names a price which the given facts
 * don't hold is left out; smaller sums may be worked out of them.
 */
export function sayingOf(
  facts: string,
  listPrice: number,
): { sentence(value: unknown, most: number): string; list(value: unknown): string[] } {
  const known = amountsIn(facts);
  const isNear = (amount: number): boolean => known.some((one) => Math.abs(one - amount) <= one / 200);
  const isKnown = (amount: number): boolean =>
    amount < listPrice / 2 || amount > listPrice * 2 || isNear(amount) || isNear(Math.abs(amount - listPrice));
  const sentence = (value: unknown, most: number): string => {
    const words = text(value)
      .replace(/\*\*|^[-*•] /g, '')
      .trim();
    const kept = words.split(/(?<=[.!?])\s+(?=\p{Lu})/u).filter((one) => amountsIn(one).every(isKnown));
    return kept.join(' ').slice(0, most);
  };
  const list = (value: unknown): string[] =>
    (Array.isArray(value) ? value : text(value).split('\n'))
      .map((one) => sentence(one, 300))
      .filter(Boolean)
      .slice(0, 4);
  return { sentence, list };
}

export function makeOfferRead(
  app: App,
  priceCheck: (type: string, id: string, force: boolean) => Promise<Checked>,
): (type: string, id: string, force: boolean) => Promise<OfferRead> {
  return async (type, id, force) => {
    const { property, offer } = await subjectOf(app, type, id);
    if (!offer || !isOnMarket(offer.listing)) throw new Refusal('This home is not for sale, so there is nothing to offer on.');
    const { listing } = offer;
    const { check } = property ? await priceCheck('property', property.id, force) : {};
    const figures = await figuresOf(app, listing, property, check);
    if (!figures.listPrice) throw new Refusal('This listing names no price to buy it for. Type its list price, then try again.');
    const kept = listing.offerRead;
    if (kept && !force && kept.listPrice === figures.listPrice && app.now() - Date.parse(kept.at) < freshMs) return kept;

    const prices = offerPrices(figures);
    let words = plainWords(figures, prices);
    if (app.use(ai)._aiReady()) {
      const { opening, target, walkAway } = prices;
      const prompt = [
        figureLines(listing, property, figures),
        `Open at ${fullMoney(opening)}, aim for ${fullMoney(target)}, walk away above ${fullMoney(walkAway)}.`,
      ].join('\n\n');
      const said = await app
        .use(ai)
        ._aiGen({ task: 'analyze', kind: 'json', feature: 'offer read', system, prompt, entityType: type, entityId: id });
      const answer = said.ok ? answerObject(said.text) : null;
      const saying = sayingOf(prompt, figures.listPrice);
      const list = (key: 'why' | 'leverage' | 'risks' | 'terms'): string[] => {
        const said = saying.list(answer?.[key]);
        return said.length ? said : words[key];
      };
      if (answer)
        words = {
          headline: saying.sentence(answer['headline'], 240) || words.headline,
          why: list('why'),
          leverage: list('leverage'),
          risks: list('risks'),
          terms: list('terms'),
        };
      else app.log(`[offer-read] ${id} in plain words: ${said.ok ? 'the answer could not be read' : said.error}`);
    }
    const read: OfferRead = { at: new Date(app.now()).toISOString(), ...prices, ...words };
    await app.store.patch(offer.type, listing.id, { offerRead: read } as object, { actor: 'system', reason: 'offer read' });
    return read;
  };
}
