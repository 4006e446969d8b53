// Homes and buyers side by side.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { turns } from '#zones/hub/server/door.ts';
import { _bnCriteria } from '../../shared/criteria.ts';
import {
  buyerNeeds,
  createNeed,
  listingBuyers,
  offMarket,
  matchesBoard,
  matchesBuyers,
  queueMatches,
  runNeed,
  type BoardRow,
  type BuyerRow,
  type MatchedBuyer,
} from '../../shared/matches-routes.ts';
import { _bnScore } from '../../shared/score.ts';
import { _sdMoney } from '../../shared/zone-content.ts';
import { personKeys, market, type Home } from '../door.ts';
import { sentHomes } from '../mails/sent-homes.ts';
import { queueHomesMails } from './queue-mails.ts';
import { BN_FIELDS, isResting, isSearching, searches } from './searches.ts';

const sorted = new WeakMap<readonly Home[], readonly Home[]>();

/** The homes of one reading of the market by their address, put in order once. */
function byAddress(homes: readonly Home[]): readonly Home[] {
  const known = sorted.get(homes);
  if (known) return known;
  const keyed = homes.map((home) => ({ home, key: home.address.toLowerCase() }));
  const list = keyed.sort((a, b) => (a.key < b.key ? -1 : Number(a.key > b.key))).map(({ home }) => home);
  sorted.set(homes, list);
  return list;
}

async function board(app: App, force: boolean): Promise<NonNullable<typeof matchesBoard.answer>> {
  const counts = await app.use(searches)._bnFitCounts(force);
  const mailed = app.use(sentHomes)._mqSentByListing();
  const { homes } = await app.use(market)();
  const rows: BoardRow[] = [];
  await eachInSteps(byAddress(homes), ({ id, type, address, town, price, listing }) => {
    const { high = 0, mid = 0, low = 0 } = counts.byListing.get(id) ?? {};
    const status = firstText(listing, 'listingStatus', 'status');
    const { emailed = 0, held = 0 } = mailed.get(id) ?? {};
    rows.push({ id, type, address, town, price: _sdMoney(price), status, emailed, held, buyers: high + mid, high, mid, low });
  });
  // Those that fit as many stay in the order of their addresses.
  rows.sort((a, b) => b.high - a.high || b.buyers - a.buyers);
  const sum = (of: (row: BoardRow) => number): number => rows.reduce((total, row) => total + of(row), 0);
  const [sent, held] = [new Set<string>(), new Set<string>()];
  for (const [buyer, had] of app.use(sentHomes)._mqSentMap())
    for (const { status } of had.values()) (status === 'sent' ? sent : held).add(buyer);
  const totals = {
    homes: rows.length,
    homesWithFits: rows.filter(({ buyers }) => buyers).length,
    searches: counts.searches,
    high: sum(({ high }) => high),
    mid: sum(({ mid }) => mid),
    low: sum(({ low }) => low),
    peopleSent: sent.size,
    peopleHeld: held.size,
  };
  return { ok: true, at: counts.at, searches: counts.searches, rows, totals };
}

async function buyersOfBoard(app: App, force: boolean): Promise<BuyerRow[]> {
  const { _bnSearchers, _bnMatches } = app.use(searches);
  const sent = app.use(sentHomes)._mqSentMap();
  const rows: BuyerRow[] = [];
  for (const { need, contact } of await _bnSearchers()) {
    // One that was never run shows what it would find.
    const { at, counts } = need.matches && !force ? need.matches : await _bnMatches(need, { bake: true });
    rows.push({
      id: need.id,
      name: text(need.name),
      email: text(contact?.email),
      searchStatus: text(need.searchStatus) || 'Active',
      searchedAt: at,
      createdAt: text(need.createdAt),
      high: counts.high,
      mid: counts.mid,
      emailed: [...(sent.get(contact?.id ?? '')?.values() ?? [])].filter(({ status }) => status === 'sent').length,
      contactId: contact?.id ?? '',
    });
  }
  return rows;
}

async function matchedBuyers(app: App, home: Home): Promise<NonNullable<typeof listingBuyers.answer>> {
  const searchers = await app.use(searches)._bnSearchers();
  const sent = app.use(sentHomes)._mqSentMap();
  const interest = interestIn(app, home.id);
  const counts = { high: 0, mid: 0, low: 0 };
  const rows: MatchedBuyer[] = [];
  await eachInSteps(searchers, ({ need, contact }) => {
    const { fit, score, why } = _bnScore(_bnCriteria(need), home.listing, home.property);
    if (fit === 'out') return;
    counts[fit] += 1;
    const contactId = contact?.id ?? '';
    const had = sent.get(contactId)?.get(home.id);
    rows.push({
      contactId,
      needId: need.id,
      name: (contact && displayName('contact', contact)) || text(need.name) || 'A buyer',
      email: text(contact?.email),
      fit,
      score,
      why: why.slice(0, 8),
      starred: interest.starred.has(contactId),
      requestedAt: interest.asked.get(contactId) ?? '',
      ...(had && { sent: { status: had.status, at: had.at } }),
      ...(isResting(need) && { resting: text(need.searchStatus) }),
    });
  });
  rows.sort((a, b) => b.score - a.score || a.name.localeCompare(b.name));
  const { id, type, address, price } = home;
  return { ok: true, listingId: id, type, address, price: _sdMoney(price), searches: searchers.length, counts, rows };
}

/** Who starred a home on their Rudi Zadu, and when each asked to see it, by contact. */
function interestIn(app: App, listingId: string): { starred: ReadonlySet<string>; asked: ReadonlyMap<string, string> } {
  const [starred, asked] = [new Set<string>(), new Map<string, string>()];
  const { _zevirPersonKey } = app.use(personKeys);
  for (const zone of app.store.getAll('buyer_zone')) {
    if (!JSON.stringify([zone.starredHomes, zone.requestedHomes]).includes(listingId)) continue;
    const people = new Map(
      app.store.getLinked(zone.id).flatMap(
        (id) =>
          [
            [id, id],
            [_zevirPersonKey(id), id],
          ] as const,
      ),
    );
    const whose = (key: string): string => people.get(key.replace(/^contact:/, '')) ?? '';
    for (const [key, homes] of Object.entries(zone.starredHomes ?? {}))
      if (homes.some((one) => idOf(one) === listingId)) starred.add(whose(key));
    for (const [key, homes] of Object.entries(zone.requestedHomes ?? {}))
      for (const one of homes)
        if (idOf(one) === listingId) asked.set(whose(key), (typeof one === 'object' && one.at) || text(zone.updatedAt));
  }
  // Somebody who is no contact here is not the buyer of a search that belongs to nobody.
  starred.delete('');
  asked.delete('');
  return { starred, asked };
}
const idOf = (home: string | { id?: string }): string => (typeof home === 'string' ? home : text(home?.id));

const force = z.string().optional();
const fits = z.enum(['high', 'mid', 'low', 'out']).optional();

export const answerMatches: Answered[] = [
  answer(matchesBoard, { force }, (sent, app) => board(app, Boolean(sent.force))),
  answer(matchesBuyers, { force }, async (sent, app) => ({ ok: true, rows: await buyersOfBoard(app, Boolean(sent.force)) })),
  answer(listingBuyers, { id: z.string().optional(), property: z.string().optional() }, async ({ id = '', property = '' }, app) => {
    const { homes, byId } = await app.use(market)();
    const home = byId.get(id) ?? (property ? homes.find(({ listing }) => listing['propertyRef'] === `property:${property}`) : undefined);
    return home ? matchedBuyers(app, home) : refuse(404, offMarket);
  }),
  answer(
    queueMatches,
    {
      listingIds: z.array(z.string()).min(1, 'Tick at least one home.'),
      minFit: fits,
      contactIds: z.array(z.string()).optional(),
      anyFit: z.boolean().optional(),
      resend: z.boolean().optional(),
    },
    // In turn, so that two presses write no mail twice.
    async (sent, app) => ({ ok: true, ...(await app.use(turns)('matches mail', () => queueHomesMails(app, sent))) }),
  ),
  answer(createNeed, { contactId: z.string() }, async ({ contactId }, app) => {
    const contact = app.store.get('contact', contactId);
    if (!contact) return refuse(404, 'That contact is not on file any more.');
    const { _bnCreateFor, _bnNeedsForContact } = app.use(searches);
    // In turn, so that a second press finds the search that the first began: nothing is filled in there yet.
    return app.use(turns)(`search of ${contactId}`, async () => {
      const begun = (await _bnNeedsForContact(contactId)).find((need) => isSearching(need) && !firstText(need, ...BN_FIELDS));
      const { id } = begun ?? (await _bnCreateFor(contact));
      return { ok: true, id };
    });
  }),
  answer(buyerNeeds, { contactId: z.string().optional(), id: z.string().optional() }, async ({ contactId = '', id = '' }, app) => {
    const need = id ? app.store.get('buyer_need', id) : null;
    if (id && !need) return refuse(404, 'That search is not on file any more.');
    const { _bnNeedsForContact, _bpContactOf } = app.use(searches);
    const contact = need ? _bpContactOf(need) : app.store.get('contact', contactId);
    const name = contact ? displayName('contact', contact) : '';
    return { ok: true, needs: need ? [need] : await _bnNeedsForContact(contactId), contactId: contact?.id ?? '', name };
  }),
  answer(runNeed, { id: z.string() }, async ({ id }, app) => {
    const need = app.store.get('buyer_need', id);
    if (!need) return refuse(404, 'That search is not on file any more.');
    const { criteria: _, ...matches } = await app.use(searches)._bnMatches(need, { bake: true });
    await app.use(searches)._bpMarkSeen(need, matches);
    return { ok: true, ...matches };
  }),
];
