import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import type { Question } from '#packs/showings/shared/showing-day.ts';
import { _sdBankFor } from '#packs/showings/shared/questions.ts';
import type { HomeCard } from '../../shared/home-card.ts';
import type { Fit } from '../../shared/home-records.ts';
import { contactIdOf, isOnMarket, propertyIdOf } from '../../shared/listing.ts';
import { _bzBandFor } from '../../shared/score.ts';
import { listings, personKeys } from '../door.ts';
import { isSearching, searches } from '../matching/searches.ts';
import { _bzListingCard } from './home-cards.ts';

export const BZ_FITS_MAX = 12;
export const BZ_LISTINGS_MAX = 12;

type Covers = ReadonlyMap<string, string>;
type ZoneBuyer = Pick<Contact, 'id' | 'name'>;

export interface FitRow {
  id: string;
  type: string;
  label: string;
  score: number;
  fit: Fit;
  why: string[];
  /** The first names of those whom it fits. */
  forWho: string[];
  ratedScore?: number;
  ratedBy?: number;
}

/** The user's own homes on the market, the latest first. */
export async function _bzListings(
  app: App,
  config: Config,
  me: Pick<Contact, 'id'> | undefined,
  covers: Covers = new Map(),
): Promise<HomeCard[]> {
  if (!me) return [];
  const { onOffer, _bzFindListing } = app.use(listings);
  const found = await Promise.all(
    onOffer().map(async ({ type, key }) =>
      (await app.store.find(type, { [`${key}Ref`]: `contact:${me.id}` })).map((one) => ({ ...one, _type: type })),
    ),
  );
  const own = found
    .flat()
    .filter(isOnMarket)
    .toSorted((a, b) => firstText(b, 'listDate', 'updatedAt').localeCompare(firstText(a, 'listDate', 'updatedAt')));
  const cards: HomeCard[] = [];
  for (const { id } of own.slice(0, BZ_LISTINGS_MAX)) {
    const listing = _bzFindListing(id);
    if (listing) cards.push(await _bzListingCard(app, listing, covers, config));
  }
  return cards;
}

/** Whether somebody on a page sells a home or owns it: the search of whom they live with doesn't know that. */
function isTheirs({ store, use }: App, id: string, buyers: ReadonlySet<string>): boolean {
  const listing = use(listings)._bzFindListing(id);
  const home = listing && store.get('property', propertyIdOf(listing));
  return [listing?.sellerRef, home?.ownerRef].some((person) => buyers.has(contactIdOf(person)));
}

/** The homes that fit the buyers on a page, the best first; each once, with the reasons of whom it fits best. */
export async function _bzFitRows(app: App, buyers: readonly ZoneBuyer[]): Promise<FitRow[]> {
  const rows = new Map<string, FitRow>();
  const people = new Set(buyers.map(({ id }) => id));
  for (const { id, name } of buyers) {
    const { _bnNeedsForContact, _bnMatches } = app.use(searches);
    const needs = await _bnNeedsForContact(id).catch(() => []);
    const need = needs.find((one) => /active/i.test(firstText(one, 'searchStatus') || 'Active') && isSearching(one)) ?? needs[0];
    // Who has found their home is offered no other.
    if (/bought/i.test(text(need?.searchStatus))) continue;
    const matches = need && (await _bnMatches(need).catch(() => undefined));
    const tag = firstNameOf(text(name)) || text(name);
    for (const { id: home, type, address, score, fit, why } of matches?.rows ?? []) {
      if (isTheirs(app, home, people)) continue;
      const known = rows.get(home);
      const forWho = [...new Set([...(known?.forWho ?? []), tag])].filter(Boolean);
      rows.set(
        home,
        known && known.score >= score ? { ...known, forWho } : { id: home, type, label: address, score, fit, why: why.slice(0, 5), forWho },
      );
    }
  }
  return [...rows.values()].toSorted((a, b) => b.score - a.score);
}

/** What these people's answers make of a home, from 0 to 1; everybody's where no keys are given. */
export async function _bzRatedScore(
  app: App,
  listingId: string,
  buyerKeys: readonly string[],
  bank: readonly Question[],
): Promise<{ score: number; n: number } | undefined> {
  const counted = bank.filter(({ kind, options }) => kind !== 'text' && options?.length);
  const scores: number[] = [];
  let people = 0;
  for (const { buyerKey = '', buyerRef, answers, role } of await app.store.find('showing', { listingId })) {
    if (role === 'agent') continue;
    if (buyerKeys.length && !buyerKeys.includes(buyerKey) && !buyerKeys.includes(contactIdOf(buyerRef))) continue;
    const given = counted.flatMap(({ key, options = [] }) => {
      const said = text(answers?.[key]);
      const byValue = options.findIndex(({ v }) => v === said);
      const at = byValue >= 0 ? byValue : options.findIndex(({ v, l }) => (l || v) === said);
      if (!said || at < 0) return [];
      return [options.length === 1 ? 1 : 1 - at / (options.length - 1)];
    });
    if (given.length) people += 1;
    scores.push(...given);
  }
  return scores.length ? { score: scores.reduce((sum, one) => sum + one, 0) / scores.length, n: people } : undefined;
}

/**
 * The cards of the homes that fit, the best first. A home among the user's own, `mine`, is not shown twice: its card there
 * takes the fit.
 */
export async function _bzFits(
  app: App,
  config: Config,
  buyers: readonly ZoneBuyer[],
  covers: Covers = new Map(),
  mine: HomeCard[] = [],
): Promise<HomeCard[]> {
  const rows = await _bzFitRows(app, buyers);
  const bank = _sdBankFor(config);
  const { _zevirPersonKey } = app.use(personKeys);
  const keys = buyers.flatMap(({ id }) => [id, _zevirPersonKey(id)]);
  const cards: HomeCard[] = [];
  for (const row of rows) {
    const own = mine.find(({ id }) => id === row.id);
    if (!own && cards.length >= BZ_FITS_MAX) continue;
    const { score, fit, why, forWho, ...rated } = blended(row, await _bzRatedScore(app, row.id, keys, bank).catch(() => undefined));
    const fits = { fit, score, why, forWho, ...('ratedScore' in rated && { ratedScore: rated.ratedScore, ratedBy: rated.ratedBy }) };
    if (own) {
      Object.assign(own, fits);
      continue;
    }
    const listing = app.use(listings)._bzFindListing(row.id);
    if (listing) cards.push({ ...(await _bzListingCard(app, listing, covers, config)), ...fits });
  }
  return cards.toSorted((a, b) => (b.score ?? 0) - (a.score ?? 0));
}

/** What people thought when they saw a home counts a third. */
function blended(row: FitRow, rated: { score: number; n: number } | undefined): FitRow {
  if (!rated) return row;
  const rating = Math.round(rated.score * 100);
  const score = Math.round((2 * row.score + rating) / 3);
  return { ...row, score, fit: _bzBandFor(score), why: [...row.why, `you rated it ${rating}%`], ratedScore: rated.score, ratedBy: rated.n };
}
