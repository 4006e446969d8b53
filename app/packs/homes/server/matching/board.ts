// Homes and buyers side by side, and the mails that bring the one to the other.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { capital } from '#core/shared/capital.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName, personName } from '#book/records/shared/record-name.ts';
import { plainAddress } from '#mail/mailbox/shared/account-query.ts';
import { sendQueue, whyNoMail } from '#outreach/sequences/server/door.ts';
import { turns } from '#zones/hub/server/door.ts';
import { _bnCriteria } from '../../shared/criteria.ts';
import type { Fit } from '../../shared/home-records.ts';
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
  type QueuedMatches,
  type QueueMatches,
} from '../../shared/matches-routes.ts';
import { propertyIdOf } from '../../shared/listing.ts';
import { _bnScore } from '../../shared/score.ts';
import { _sdMoney } from '../../shared/zone-content.ts';
import { personKeys, market, type Home } from '../door.ts';
import { labelOf, writeHomesMail } from '../mails/homes-mail.ts';
import { sentHomes } from '../mails/sent-homes.ts';
import { knownHomes } from './known-homes.ts';
import { isResting, searches, type Searcher } from './searches.ts';

const bands: readonly Fit[] = ['out', 'low', 'mid', 'high'];
const isAtLeast = (fit: Fit, least: Fit): boolean => fit !== 'out' && bands.indexOf(fit) >= bands.indexOf(least);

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
    const emailed = mailed.get(id)?.emailed ?? 0;
    rows.push({ id, type, address, town, price: _sdMoney(price), status, emailed, buyers: high + mid, high, mid, low });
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
      emailed: sent.get(contact?.id ?? '')?.size ?? 0,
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
  return { starred, asked };
}
const idOf = (home: string | { id?: string }): string => (typeof home === 'string' ? home : text(home?.id));

/** Two agents may list one home, or the MLS and the user do. */
const isSameHome = (a: Home, b: Home): boolean =>
  a.id === b.id || (propertyIdOf(a.listing) !== '' && propertyIdOf(a.listing) === propertyIdOf(b.listing));

interface Wanted {
  contact: Contact;
  homes: readonly Home[];
}

/** Writes one held mail for each buyer. */
async function queue(
  app: App,
  { listingIds, minFit = 'mid', contactIds, anyFit = false, resend = false }: QueueMatches,
): Promise<QueuedMatches> {
  const { byId } = await app.use(market)();
  const ticked = [...new Set(listingIds)].flatMap((id) => byId.get(id) ?? []);
  const homes = ticked.filter((home, at) => ticked.findIndex((one) => isSameHome(one, home)) === at);
  const searchers = await app.use(searches)._bnSearchers();
  const named = new Set(contactIds);
  const wanted = new Map<string, Wanted>();
  const answer: QueuedMatches = { queued: [], already: [], skipped: [] };
  for (const id of new Set(listingIds))
    if (!byId.has(id)) answer.skipped.push({ name: labelOf(app, id), why: 'This home is no longer for sale.' });

  // Whom the agent picked gets the homes also without a saved search.
  const picked: Searcher[] = anyFit
    ? [...named].flatMap((id) => {
        const contact = app.store.get('contact', id);
        const known = searchers.find((one) => one.contact?.id === id);
        return known ?? (contact ? { need: { id: '' }, contact } : []);
      })
    : searchers.filter(({ contact }) => !named.size || named.has(contact?.id ?? ''));
  for (const { need, contact } of picked) {
    const criteria = _bnCriteria(need);
    const fitting = homes.filter((home) => anyFit || isAtLeast(_bnScore(criteria, home.listing, home.property).fit, minFit));
    if (!fitting.length) continue;
    const name = (contact && displayName('contact', contact)) || text(need.name) || 'A buyer';
    if (!contact) answer.skipped.push({ name, why: 'This search belongs to no contact.' });
    else if (!text(contact.email)) answer.skipped.push({ name, why: 'There is no email address on file.' });
    else if (!anyFit && isResting(need)) answer.skipped.push({ name, why: `Their search is set to “${need.searchStatus}”.` });
    else wanted.set(contact.id, { contact, homes: [...new Set([...(wanted.get(contact.id)?.homes ?? []), ...fitting])] });
  }

  const sent = resend ? undefined : app.use(sentHomes)._mqSentMap();
  for (const [contactId, { contact, homes: all }] of wanted) {
    // What the agent picked for somebody may be a home that they know.
    const had = [...(sent?.get(contactId)?.keys() ?? []), ...(anyFit ? [] : await knownHomes(app, contactId))];
    const hadHomes = had.flatMap((id) => byId.get(id) ?? []);
    const fresh = all.filter((home) => !had.includes(home.id) && !hadHomes.some((one) => isSameHome(one, home)));
    const [name, email] = [displayName('contact', contact), text(contact.email)];
    if (!fresh.length) {
      answer.already.push({ name, email });
      continue;
    }
    const barred = await whyNoMail(app, plainAddress(email));
    if (barred) {
      answer.skipped.push({ name, why: `${capital(barred)}.` });
      continue;
    }
    const { note, zone, ...mail } = await writeHomesMail(app, contact, fresh);
    if (note) answer.note = note;
    await app.use(sendQueue).add({
      contactId,
      dueAt: new Date(app.now()).toISOString(),
      status: 'paused',
      pauseReason: 'Held for your review',
      kind: 'matches',
      followupId: '',
      ...mail,
      matchListingIds: fresh.map(({ id }) => id),
    });
    answer.queued.push({ name: personName(contact) || name, email, listings: fresh.length, zone });
  }
  return answer;
}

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
    async (sent, app) => ({ ok: true, ...(await app.use(turns)('matches mail', () => queue(app, sent))) }),
  ),
  answer(createNeed, { contactId: z.string() }, async ({ contactId }, app) => {
    const contact = app.store.get('contact', contactId);
    if (!contact) return refuse(404, 'That contact is not on file any more.');
    const { id } = await app.use(searches)._bnCreateFor(contact);
    return { ok: true, id };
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
