import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { BN_NUM } from '../../shared/criteria.ts';
import type { HomeCard } from '../../shared/home-card.ts';
import type { Listing, Property } from '../../shared/home-records.ts';
import { _bzFeedbackPublic, homeLabel, propertyIdOf } from '../../shared/listing.ts';
import { lotWords } from '../../shared/lot-size.ts';
import { _phOrdered, showsHome } from '../../shared/photos.ts';
import { _bzTaxRateFor, _sdMoney } from '../../shared/zone-content.ts';
import type { FoundListing } from '../listings.ts';
import { _bzDocIndex, _bzDocRows } from './documents.ts';

const dayMs = 86_400_000;
/** As many as a page can carry for each of its homes. */
const mostPhotos = 5;

const isSaid = (value: string): boolean => value !== '' && !/^n\/?a$/i.test(value);

function factsOf(property: Property | null, listing: object): HomeCard['facts'] {
  const fact = (label: string, field: string, form: (value: string) => string = (value) => value): HomeCard['facts'] => {
    const value = firstText(property ?? {}, field) || firstText(listing, field);
    return isSaid(value) ? [[label, form(value)]] : [];
  };
  const grouped = (value: string): string => (BN_NUM(value) ? BN_NUM(value).toLocaleString('en-US') : value);
  return [
    ...fact('Type', 'propertyType'),
    ...fact('Beds', 'beds'),
    ...fact('Baths', 'baths'),
    ...fact('Square feet', 'sqft', grouped),
    ...fact('Lot', 'lotSize', lotWords),
    ...fact('Built', 'yearBuilt'),
    ...fact('Garage', 'garage'),
    ...fact('Schools', 'schoolDistrict'),
  ];
}

export function daysOnMarket(listing: Pick<Listing, 'listDate' | 'daysOnMarket'>, now: number): number | undefined {
  const since = Date.parse(text(listing.listDate).slice(0, 10));
  if (!Number.isNaN(since)) return Math.max(0, Math.round((Date.parse(localDay(new Date(now))) - since) / dayMs));
  return BN_NUM(listing.daysOnMarket) || undefined;
}

/** One listing as buyers see it. `covers` holds pictures that the caller has made, by listing. */
export async function _bzListingCard(
  app: App,
  listing: FoundListing,
  covers: ReadonlyMap<string, string> = new Map(),
  config: Config = app.loadConfig(),
): Promise<HomeCard> {
  const property = app.store.get('property', propertyIdOf(listing));
  const files = await _bzDocIndex(app, [listing.id, property?.id ?? ''].filter(Boolean));
  const own = files.get(`${listing._type}:${listing.id}`) ?? [];
  const ofHome = files.get(`property:${property?.id}`) ?? [];
  const ownPhotos = _phOrdered(listing, own.filter(showsHome));
  const photos = ownPhotos.length ? ownPhotos : _phOrdered(property, ofHome.filter(showsHome));
  const price = BN_NUM(firstText(listing, 'listPrice', 'price'));
  const annualTax = BN_NUM(property?.annualTax);
  const state = firstText(property ?? {}, 'state') || firstText(listing, 'state');
  const rate = annualTax ? 0 : _bzTaxRateFor(state, config);
  const feedback = _bzFeedbackPublic(listing.sdFeedback);
  const facts = factsOf(property, listing);
  const said = Object.fromEntries(facts);
  const photo = covers.get(listing.id);
  const card: HomeCard = {
    id: listing.id,
    label: homeLabel(listing, property),
    ...(photo && { photo }),
    photoIds: photos.slice(0, mostPhotos).map(({ id }) => id),
    price: _sdMoney(price),
    priceNum: price,
    status: firstText(listing, 'listingStatus', 'status'),
    sub: [
      said['Beds'] && `${said['Beds']} bd`,
      said['Baths'] && `${said['Baths']} ba`,
      said['Square feet'] && `${said['Square feet']} sq ft`,
      said['Type'],
    ]
      .filter(Boolean)
      .join(' · '),
    dom: daysOnMarket(listing, app.now()),
    town: firstText(property ?? {}, 'city') || firstText(listing, 'city'),
    state,
    ...(annualTax ? { annualTax, taxSource: 'record' as const } : rate ? { taxRate: rate, taxSource: 'state' as const } : {}),
    hoaMonthly: BN_NUM(property?.hoaFee),
    description: text(listing.description).slice(0, 2000),
    facts,
    faq: (listing.faq ?? []).flatMap((one) => (one.public && one.q && one.a ? [{ q: one.q, a: one.a }] : [])),
    docRows: _bzDocRows([...own, ...ofHome]),
    ...(feedback && { feedback }),
    ...(/^https?:\/\//.test(text(listing.siteUrl)) && { site: text(listing.siteUrl) }),
  };
  for (const part of app.gather('homeCard')) Object.assign(card, await part(listing, property, app));
  return card;
}
