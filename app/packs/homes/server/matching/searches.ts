import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { Incoming } from '#core/server/store.ts';
import { newId, type TableName } from '#core/shared/records.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { customTypes } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { addTypeField } from '#book/records/shared/type-routes.ts';
import { _tradeIds } from '#outreach/engagement/server/door.ts';
import { _isTrade, noTrade } from '#outreach/engagement/shared/trade.ts';
import { _bnCriteria, BN_NUM, type Criteria } from '../../shared/criteria.ts';
import type { BakedMatches, BuyerNeed, FitCounts, Listing, MatchRow } from '../../shared/home-records.ts';
import { contactIdOf } from '../../shared/listing.ts';
import { _bnScore, _bzBandFor } from '../../shared/score.ts';
import { listings, market, type Home, type Market } from '../door.ts';
import { zoneStars } from '../zones/stars.ts';

export interface MatchResult extends BakedMatches {
  criteria: Criteria;
}
export interface Searcher {
  need: BuyerNeed;
  contact: Contact | null;
}
/** How many searches fit a listing, by band. */
export interface ListingFits extends Omit<FitCounts, 'out'> {
  type: TableName;
}
export interface FitCountsOfAll {
  at: string;
  searches: number;
  byListing: ReadonlyMap<string, ListingFits>;
}

/** The wishes that a new search takes over from whoever starts it. */
export const BN_FIELDS: readonly (keyof BuyerNeed)[] = [
  'priceMin',
  'priceMax',
  'bedsMin',
  'bathsMin',
  'sqftMin',
  'areas',
  'propertyTypes',
  'mustHaves',
  'dealBreakers',
  'financingType',
  'preApproved',
  'preApprovalAmount',
  'timeline',
  'motivation',
  'notes',
];
export const BN_ROWS_MAX = 120;

const nameFor = (buyer: string): string => `${buyer} — search`;
/** A search goes by its buyer's name, also once that was put right; a name that the user gave it stays. */
export function renameSearch({ table, record, previous }: Incoming): void {
  if (table !== 'buyer_need' || !previous) return;
  const [before, now] = [previous, record].map((need) => firstText(need, 'buyer')) as [string, string];
  if (before !== now && now && record['name'] === nameFor(before)) record['name'] = nameFor(now);
}

/** The rows that are worth telling a buyer of. */
export const _bpGood = (rows: readonly MatchRow[]): MatchRow[] => rows.filter(({ fit }) => fit === 'high' || fit === 'mid');

const closed = /closed|bought|archiv|inactive|\bwon\b|\blost\b|done/i;
export const isSearching = (need: object): boolean =>
  !closed.test(firstText(need, 'searchStatus')) && !closed.test(firstText(need, 'status'));
/** Nobody wants to hear of new homes while their search rests, or while they buy one. */
export const isResting = (need: object): boolean => /paused|on hold|under contract/i.test(firstText(need, 'searchStatus'));

/** The searches of buyers, and how the homes on the market fit them. */
export interface Searches {
  /** With `bake`, the result is kept on the search. */
  _bnMatches(need: BuyerNeed, options?: { bake?: boolean }): Promise<MatchResult>;
  /** The open searches, but for those of other agents. */
  _bnSearchers(): Promise<Searcher[]>;
  _bnFitCounts(force?: boolean): Promise<FitCountsOfAll>;
  /** Writes onto the listings how many searches fit them and how many people starred them, so that grids can show it. */
  _bnFitBake(force?: boolean): Promise<{ at: string; searches: number; listings: number; wrote: number }>;
  /** The latest changed first. */
  _bnNeedsForContact(contactId: string): Promise<BuyerNeed[]>;
  _bnCreateFor(contact: Partial<Contact> & { id: string }, wishes?: object): Promise<BuyerNeed>;
  /** Notes the good matches as shown; only what was not shown before is new to the buyer. */
  _bpMarkSeen(need: BuyerNeed, result: Pick<BakedMatches, 'rows'> | null): Promise<void>;
  _bpContactOf(need: BuyerNeed): Contact | null;
}
export const searches: Service<Searches> = service('buyer searches');

const bandOrder = ['high', 'mid', 'low', 'out'] as const;
const bandByScore: Uint8Array = Uint8Array.from({ length: 101 }, (_, score) => bandOrder.indexOf(_bzBandFor(score)));

/** What one search last made of the market: a score for each home's slot, and the reading up to which it looked. */
interface Judged {
  criteria: string;
  reading: number;
  scores: Uint8Array;
}

function matchRow(
  { id, type, listing, property, address, town, price, agentRef }: Home,
  judged: Pick<MatchRow, 'fit' | 'score' | 'why'>,
  me: string,
): MatchRow {
  const fact = (field: string): string => firstText(property ?? {}, field);
  return {
    id,
    type,
    ...judged,
    why: judged.why.slice(0, 8),
    address,
    town,
    price,
    beds: fact('beds'),
    baths: fact('baths'),
    sqft: BN_NUM(fact('sqft')),
    propertyType: fact('propertyType'),
    status: firstText(listing, 'listingStatus', 'status'),
    mine: me !== '' && agentRef === me,
    mls: firstText(listing, 'mlsNumber'),
  };
}

export function makeSearches(app: App): Searches {
  const { store } = app;
  const now = (): string => new Date(app.now()).toISOString();
  const judgements = new Map<string, Judged>();
  const readMarket = app.use(market);

  function _bpContactOf(need: BuyerNeed): Contact | null {
    const named = store.get('contact', contactIdOf(need.buyerRef));
    if (named) return named;
    for (const id of store.getLinked(need.id)) {
      const linked = store.get('contact', id);
      if (linked) return linked;
    }
    return null;
  }

  async function _bnMatches(need: BuyerNeed, { bake = false } = {}): Promise<MatchResult> {
    const criteria = _bnCriteria(need);
    const me = (await app.use(listings)._bzMe())?.id;
    const all = await readMarket();
    const { scores } = await judge(need, all, false);
    const counts: FitCounts = { high: 0, mid: 0, low: 0, out: 0 };
    const byScore: Home[][] = [];
    await eachInSteps(all.homes, (home) => {
      const score = scores[home.slot] ?? 0;
      const fit = _bzBandFor(score);
      counts[fit] += 1;
      if (fit !== 'out') (byScore[score] ??= []).push(home);
    });
    // Only what is shown is put in order, and given its reasons.
    const best: Home[] = [];
    for (const alike of byScore.toReversed())
      if (alike && best.length < BN_ROWS_MAX) best.push(...alike.toSorted((a, b) => a.address.localeCompare(b.address)));
    const rows = best.slice(0, BN_ROWS_MAX).map((home) => ({ home, judged: _bnScore(criteria, home.listing, home.property) }));
    const baked: BakedMatches = {
      at: now(),
      counts,
      considered: all.homes.length,
      rows: rows.map(({ home, judged }) => matchRow(home, judged, me ? `contact:${me}` : '')),
    };
    if (bake) await store.patch('buyer_need', need.id, { matches: baked, matchesAt: baked.at }, { actor: 'system' });
    return { ...baked, criteria };
  }

  async function _bnSearchers(): Promise<Searcher[]> {
    const rule = await app
      .use(_tradeIds)()
      .catch(() => noTrade);
    return (await store.find('buyer_need')).flatMap((need) => {
      const contact = isSearching(need) ? _bpContactOf(need) : null;
      return isSearching(need) && !_isTrade(contact, rule) ? [{ need, contact }] : [];
    });
  }

  /** Looks only at the homes that came or changed since the search last looked, and at all of them once its wishes changed. */
  async function judge(need: BuyerNeed, { homes, reading, slots }: Market, force: boolean): Promise<Judged> {
    const criteria = _bnCriteria(need);
    const key = JSON.stringify(criteria);
    const known = judgements.get(need.id);
    const before = known?.criteria === key && !force ? known : undefined;
    if (before?.reading === reading) return before;
    const scores = new Uint8Array(Math.max(slots, before?.scores.length ?? 0));
    if (before) scores.set(before.scores);
    // A pass over all of them costs less than asking each time whether others wait.
    const changed = before ? homes.filter(({ since }) => since > before.reading) : homes;
    await eachInSteps(changed, (home) => {
      scores[home.slot] = _bnScore(criteria, home.listing, home.property).score;
    });
    const judged = { criteria: key, reading, scores };
    if (need.id) judgements.set(need.id, judged);
    return judged;
  }

  async function _bnFitCounts(force = false): Promise<FitCountsOfAll> {
    const [all, searchers] = [await readMarket(), await _bnSearchers()];
    // Millions of pairs are counted here, so it is done with figures alone: four bands for each home's slot.
    const tally = new Uint32Array(all.slots * bandOrder.length);
    for (const { need } of searchers) {
      const { scores } = await judge(need, all, force);
      for (let slot = 0; slot < all.slots; slot++) tally[slot * bandOrder.length + bandByScore[scores[slot] ?? 0]!]! += 1;
      const due = pause();
      if (due) await due;
    }
    const byListing = new Map<string, ListingFits>();
    await eachInSteps(all.homes, ({ id, type, slot }) => {
      const [high = 0, mid = 0, low = 0] = tally.subarray(slot * bandOrder.length);
      byListing.set(id, { type, high, mid, low });
    });
    const open = new Set(searchers.map(({ need }) => need.id));
    for (const id of judgements.keys()) if (!open.has(id)) judgements.delete(id);
    return { at: now(), searches: searchers.length, byListing };
  }

  async function _bnFitBake(force = false): Promise<{ at: string; searches: number; listings: number; wrote: number }> {
    const { at, searches: count, byListing } = await _bnFitCounts(force);
    const stars = app.use(zoneStars)._zoneStarTally();
    let wrote = 0;
    const counted = new Set([...byListing.values()].map(({ type }) => type));
    for (const { type } of app.use(listings).onOffer()) {
      const stored = await store.findLiteSoon(type, ['buyerFits', 'buyerFitsHigh', 'favorited', 'askedToSee']);
      const stale: { id: string; next: Partial<Listing> }[] = [];
      await eachInSteps(stored, (row) => {
        // A home that left the market fits nobody any more.
        const fits = byListing.get(row.id) ?? { high: 0, mid: 0 };
        const { fav = 0, req = 0 } = stars.get(row.id) ?? {};
        const next = { buyerFits: fits.high + fits.mid, buyerFitsHigh: fits.high, favorited: fav, askedToSee: req };
        if (Object.entries(next).some(([field, value]) => (Number(row[field as keyof typeof next]) || 0) !== value))
          stale.push({ id: row.id, next });
      });
      const writes: Promise<boolean>[] = [];
      await eachInSteps(stale, ({ id, next }) => {
        const written = store.patch(type, id, { ...next, buyerFitsAt: at }, { actor: 'system' });
        writes.push(
          written.then(
            (record) => record !== null,
            () => false,
          ),
        );
      });
      wrote += (await Promise.all(writes)).filter(Boolean).length;
      if (!counted.has(type)) continue;
      const has = app.use(customTypes).all().get(type)?.fields ?? [];
      for (const field of ['buyerFits', 'favorited', 'askedToSee'].filter((one) => !has.includes(one)))
        await app.api(addTypeField, { type, field }).catch(() => undefined);
    }
    return { at, searches: count, listings: byListing.size, wrote };
  }

  async function _bnNeedsForContact(contactId: string): Promise<BuyerNeed[]> {
    const linked = store.findLeanIds('buyer_need', store.getLinked(contactId));
    const named = await store.find('buyer_need', { buyerRef: `contact:${contactId}` });
    const each = [...new Map([...linked, ...named].map((need) => [need.id, need])).values()];
    return each.toSorted((a, b) => (b.updatedAt ?? '').localeCompare(a.updatedAt ?? ''));
  }

  async function _bnCreateFor(contact: Partial<Contact> & { id: string }, wishes: object = {}): Promise<BuyerNeed> {
    const buyer = personName(contact) || text(contact.email) || text(contact.name) || 'Buyer';
    const given = Object.entries(wishes).filter(
      ([field, value]) => (BN_FIELDS as readonly string[]).includes(field) && value !== null && value !== undefined && value !== '',
    );
    const need = await store.put('buyer_need', {
      id: newId('Bny-', 5),
      name: nameFor(buyer),
      buyer,
      buyerRef: `contact:${contact.id}`,
      searchStatus: 'Active',
      startedAt: localDay(new Date(app.now())),
      ...Object.fromEntries(given),
    });
    await store.link(contact.id, need.id).catch(() => undefined);
    return need;
  }

  async function _bpMarkSeen(need: BuyerNeed, result: Pick<BakedMatches, 'rows'> | null): Promise<void> {
    const stored = result && store.get('buyer_need', need.id);
    if (!stored) return;
    const before = Object(stored.matchSeen) as NonNullable<BuyerNeed['matchSeen']>;
    const fresh = _bpGood(result.rows).filter(({ id }) => !Object.hasOwn(before, id));
    if (!fresh.length && stored.matchSeen) return;
    const matchSeen = { ...before, ...Object.fromEntries(fresh.map(({ id }) => [id, now()])) };
    await store.patch('buyer_need', need.id, { matchSeen }, { actor: 'system' });
  }

  return { _bnMatches, _bnSearchers, _bnFitCounts, _bnFitBake, _bnNeedsForContact, _bnCreateFor, _bpMarkSeen, _bpContactOf };
}
