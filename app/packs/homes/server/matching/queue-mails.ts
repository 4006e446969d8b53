// Mails to the buyers whom homes suit, held until the user has read them.
import type { App } from '#core/server/app.ts';
import { capital } from '#core/shared/capital.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { text } from '#book/records/shared/first-text.ts';
import { displayName, personName } from '#book/records/shared/record-name.ts';
import { plainAddress } from '#mail/mailbox/shared/account-query.ts';
import { sendQueue, whyNoMail } from '#outreach/sequences/server/door.ts';
import type { ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import { teammates } from '#team/sync/server/door.ts';
import { _bnCriteria } from '../../shared/criteria.ts';
import type { Fit } from '../../shared/home-records.ts';
import type { QueuedMatches, QueueMatches } from '../../shared/matches-routes.ts';
import { propertyIdOf } from '../../shared/listing.ts';
import { _bnScore } from '../../shared/score.ts';
import { market, type Home } from '../door.ts';
import { labelOf, writeHomesMail } from '../mails/homes-mail.ts';
import { sentHomes } from '../mails/sent-homes.ts';
import { knownHomes } from './known-homes.ts';
import { isResting, searches, type Searcher } from './searches.ts';

const bands: readonly Fit[] = ['out', 'low', 'mid', 'high'];
const isAtLeast = (fit: Fit, least: Fit): boolean => fit !== 'out' && bands.indexOf(fit) >= bands.indexOf(least);

/** Two agents may list one home, or the MLS and the user do. */
const isSameHome = (a: Home, b: Home): boolean =>
  a.id === b.id || (propertyIdOf(a.listing) !== '' && propertyIdOf(a.listing) === propertyIdOf(b.listing));

interface Wanted {
  contact: Contact;
  homes: readonly Home[];
}

/** Whom the agent picked gets the homes also without a saved search. */
async function searchersFor(app: App, { contactIds, anyFit }: QueueMatches): Promise<readonly Searcher[]> {
  const [searchers, picked] = [await app.use(searches)._bnSearchers(), new Set(contactIds)];
  if (!anyFit) return searchers.filter(({ contact }) => !picked.size || picked.has(contact?.id ?? ''));
  return [...picked].flatMap((id) => {
    const contact = app.store.get('contact', id);
    const known = searchers.find((one) => one.contact?.id === id);
    return known ?? (contact ? { need: { id: '' }, contact } : []);
  });
}

/** The colleague whose client somebody is. */
async function agentOf({ use }: App, contact: Contact & { owner?: string }): Promise<string> {
  const { colleague, _fcNameOf } = use(teammates);
  return (colleague(contact.owner) && text(contact.owner)) || (await _fcNameOf(contact.syncedFromInstall ?? '')) || 'A colleague';
}

/** The homes that suit each buyer who can be written to, by contact; the others are told as skipped. */
async function wantedBy(
  app: App,
  homes: readonly Home[],
  asked: QueueMatches,
  skipped: QueuedMatches['skipped'],
): Promise<Map<string, Wanted>> {
  const { minFit = 'mid', anyFit = false } = asked;
  const wanted = new Map<string, Wanted>();
  const resting = new Map<string, QueuedMatches['skipped'][number]>();
  for (const { need, contact } of await searchersFor(app, asked)) {
    const criteria = _bnCriteria(need);
    const fitting = homes.filter((home) => anyFit || isAtLeast(_bnScore(criteria, home.listing, home.property).fit, minFit));
    if (!fitting.length) continue;
    const name = (contact && displayName('contact', contact)) || text(need.name) || 'A buyer';
    if (!contact) skipped.push({ name, why: 'This search belongs to no contact.' });
    else if (!asked.contactIds?.length && app.use(teammates).isColleagues(contact))
      skipped.push({ name, why: `${await agentOf(app, contact)} looks after them.` });
    else if (!text(contact.email)) skipped.push({ name, why: 'There is no email address on file.' });
    else if (!anyFit && isResting(need)) resting.set(contact.id, { name, why: `Their search is set to “${need.searchStatus}”.` });
    else wanted.set(contact.id, { contact, homes: [...new Set([...(wanted.get(contact.id)?.homes ?? []), ...fitting])] });
  }
  // Who has another search is written to all the same.
  for (const [id, left] of resting) if (!wanted.has(id)) skipped.push(left);
  return wanted;
}

const heldForReview = 'Held for your review';

/** Of two held mails with the same homes both would be sent: one that nobody has edited gives way to the newer. */
async function dropOlder({ store, use }: App, contactId: string, newer: string, homes: ReadonlySet<string>): Promise<void> {
  const held = await store.find('scheduled_email', { contactId, kind: 'matches' });
  const isRepeated = ({
    id,
    status,
    pauseReason,
    inlineBody,
    body,
    inlineSubject,
    subject,
    matchListingIds = [],
  }: ScheduledEmail): boolean =>
    id !== newer &&
    status === 'paused' &&
    pauseReason === heldForReview &&
    inlineBody === body &&
    inlineSubject === subject &&
    matchListingIds.every((one) => homes.has(one));
  await use(sendQueue).cancel(held.filter(isRepeated), 'A newer mail has these homes');
}

/** Writes one held mail for each buyer. */
export async function queueHomesMails(app: App, asked: QueueMatches): Promise<QueuedMatches> {
  const { listingIds, anyFit = false, resend = false } = asked;
  const { byId } = await app.use(market)();
  const ticked = [...new Set(listingIds)].flatMap((id) => byId.get(id) ?? []);
  const homes = ticked.filter((home, at) => ticked.findIndex((one) => isSameHome(one, home)) === at);
  const answer: QueuedMatches = { queued: [], already: [], skipped: [] };
  for (const id of new Set(listingIds))
    if (!byId.has(id)) answer.skipped.push({ name: labelOf(app, id), why: 'This home is no longer for sale.' });

  const wanted = await wantedBy(app, homes, asked, answer.skipped);
  const sent = resend ? undefined : app.use(sentHomes)._mqSentMap();
  for (const [contactId, { contact, homes: all }] of wanted) {
    // What the agent picked for somebody may be a home that they know.
    const had = [...(sent?.get(contactId)?.keys() ?? []), ...(anyFit ? [] : await knownHomes(app, contactId))];
    const hadHomes = had.flatMap((id) => byId.get(id) ?? []);
    const fresh = all.filter((home) => !had.includes(home.id) && !hadHomes.some((one) => isSameHome(one, home)));
    const [name, email] = [displayName('contact', contact), text(contact.email)];
    if (!fresh.length) {
      const isHeld = all.some(({ id }) => sent?.get(contactId)?.get(id)?.status === 'paused');
      answer.already.push({ name, email, ...(isHeld && { held: true }) });
      continue;
    }
    const barred = await whyNoMail(app, plainAddress(email));
    if (barred) {
      answer.skipped.push({ name, why: `${capital(barred)}.` });
      continue;
    }
    const { note, zone, ...mail } = await writeHomesMail(app, contact, fresh);
    if (note) answer.note = note;
    const ids = fresh.map(({ id }) => id);
    const { id } = await app.use(sendQueue).add({
      contactId,
      dueAt: new Date(app.now()).toISOString(),
      status: 'paused',
      pauseReason: heldForReview,
      kind: 'matches',
      followupId: '',
      ...mail,
      matchListingIds: ids,
    });
    if (resend) await dropOlder(app, contactId, id, new Set(ids));
    answer.queued.push({ name: personName(contact) || name, email, listings: fresh.length, zone });
  }
  return answer;
}
