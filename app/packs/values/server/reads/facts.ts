/** What is known of an offer of a home, as figures: the ground of what to offer and of whether it is a good deal. */
import type { App } from '#core/server/app.ts';
import { phrase } from '#core/shared/phrase.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { market } from '#packs/homes/server/door.ts';
import { BN_NUM } from '#packs/homes/shared/criteria.ts';
import type { Listing, Property } from '#packs/homes/shared/home-records.ts';
import { askedPrice, type PriceCheck } from '../../shared/home-reads.ts';
import { smallestPrice } from '#packs/market/shared/neighbourhood.ts';
import { middle, offFrom } from './price-check.ts';

const dayMs = 86_400_000;

export interface HomeFigures {
  listPrice: number;
  /** How much it came down since it was listed, in dollars. */
  cut: number;
  /** Undefined where nobody says since when it is for sale. */
  daysOnMarket?: number;
  check?: PriceCheck;
  /** What others ask near it, by the square foot, and how many of them. */
  asking: { n: number; perSqft: number; own: number };
  /** Buyers who starred it, and who asked to see it. */
  starred: number;
  askedToSee: number;
}

export async function figuresOf(
  app: App,
  listing: Listing,
  property: Property | undefined,
  check: PriceCheck | undefined,
): Promise<HomeFigures> {
  const listPrice = askedPrice(listing);
  const since = Date.parse(text(listing.listDate).slice(0, 10));
  const daysOnMarket = Number.isNaN(since)
    ? BN_NUM(listing.daysOnMarket) || undefined
    : Math.max(0, Math.round((Date.parse(localDay(new Date(app.now()))) - since) / dayMs));
  const [zip, town] = [text(property?.zip).slice(0, 5), text(property?.city).toLowerCase()];
  const { homes } = await app.use(market)();
  const near = homes.filter(({ id, property: home }) => {
    if (!home || id === listing.id) return false;
    return zip ? text(home['zip']).startsWith(zip) : town !== '' && text(home['city']).toLowerCase() === town;
  });
  const measured = near.flatMap(({ price, property: home }) => {
    const sqft = BN_NUM(home?.['sqft']);
    return price >= smallestPrice && sqft ? [Math.round(price / sqft)] : [];
  });
  const sqft = BN_NUM(property?.sqft);
  return {
    listPrice,
    cut: Math.max(0, BN_NUM(listing.originalPrice) - listPrice),
    ...(daysOnMarket !== undefined && { daysOnMarket }),
    // The home may be offered anew for another price, which is what its own check is about.
    ...(check && { check: { ...check, price: listPrice, offBy: offFrom(listPrice, check.expected) } }),
    asking: { n: measured.length, perSqft: measured.length ? middle(measured) : 0, own: sqft ? Math.round(listPrice / sqft) : 0 },
    starred: BN_NUM(listing.favorited),
    askedToSee: BN_NUM(listing.askedToSee),
  };
}

/** The figures as lines that a model reads. */
export function figureLines(listing: Listing, property: Property | undefined, figures: HomeFigures): string {
  const { listPrice, cut, daysOnMarket, check, asking, starred, askedToSee } = figures;
  const place = property ?? listing;
  const facts = ['propertyType', 'beds', 'baths', 'sqft', 'lotSize', 'yearBuilt', 'garage', 'hoaFee', 'annualTax'].flatMap(
    (key) => phrase(`${key}: `, firstText(place, key)) || [],
  );
  return [
    `Home: ${firstText(place, 'address', 'name', 'property')}${phrase(', ', firstText(place, 'city'))}`,
    facts.join('; '),
    `List price: ${fullMoney(listPrice)}${cut ? `, down ${fullMoney(cut)} since it was listed` : ''}`,
    daysOnMarket === undefined ? '' : `Days on the market: ${daysOnMarket}`,
    check
      ? `${check.n} sales around it (${check.where}) since ${check.since}: median ${fullMoney(check.median)}, ${fullMoney(check.medianPerSqft)} a square foot; such a home would bring about ${fullMoney(check.expected)}`
      : 'Too few sales around it are known.',
    asking.n
      ? `${asking.n} others near it ask ${fullMoney(asking.perSqft)} a square foot in the middle; this one ${fullMoney(asking.own)}`
      : '',
    starred || askedToSee ? `${starred} buyers starred it, ${askedToSee} asked to see it` : '',
    phrase('Description: ', text(listing.description).slice(0, 1500)),
  ]
    .filter(Boolean)
    .join('\n');
}
