import { isOptedOut, isOutOfReach } from '#book/contacts/shared/contact-status.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { nameKey } from '#book/contacts/shared/name-key.ts';
import { notes } from '#book/notes/server/door.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName, personName } from '#book/records/shared/record-name.ts';
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { newId } from '#core/shared/records.ts';
import type { Email, EmailSend } from '#mail/mailbox/shared/message.ts';
import { type Bounced, bounces, distance, sendQueue, sharingAddress } from '#outreach/sequences/server/door.ts';
import { _evZonedMs, applySendSchedule, hourMs } from '#outreach/sequences/shared/schedule.ts';
import type { ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import type { RelayReport } from '../shared/hosted.ts';
import { noteText, type RelayOutcome } from '../shared/relay-bounce.ts';
import { _oooParse, isAutoAnswer } from '../shared/replies.ts';
import { _sigHarvest } from '../shared/signature-facts.ts';

const bySystem = { actor: 'system' };

const dueMs = ({ dueAt, sendAt = '' }: ScheduledEmail): number => Date.parse(dueAt || sendAt);

/** Notes an absence, and keeps the day of the return and the next free of the person's steps. */
export async function _oooApply(
  app: App,
  { id }: { id: string },
  mail: Pick<Email, 'subject' | 'body' | 'date' | 'mailClass' | 'inReplyTo'>,
  type = 'contact',
): Promise<void> {
  const { subject = '', body = '', date = '' } = mail;
  // "Back on Monday" is the Monday after it was written, however late it is read.
  const writtenAt = new Date(Math.min(Date.parse(date) || Infinity, app.now()));
  const absence = _oooParse(subject, body, writtenAt, isAutoAnswer(mail));
  if (!absence) return;
  const { returnAt, delegate } = absence;
  const told = [returnAt && `returns ${returnAt}`, delegate && `delegate: ${delegate}`].filter(Boolean).join(' · ');
  await app.use(notes).addNoteToEntity(type, id, { text: `Out of office${told && ` — ${told}`}`, kind: 'ooo', system: true });
  if (!returnAt) return;

  // A return has no hour: the steps wait for the one at which the user likes them to go.
  const { tz = '', sendHour } = app.loadConfig().sendSchedule ?? {};
  const [year = 0, month = 0, day = 0] = returnAt.split('-').map(Number);
  const limit = _evZonedMs(year, month - 1, day + 2, parseInt(String(sendHour), 10) || 9, 0, tz);
  if (limit <= app.now()) return;
  const start = Date.parse(applySendSchedule(limit, 0, app.loadConfig().sendSchedule));
  const [queue, keepDistance] = [app.use(sendQueue), app.use(distance)];
  const rows = await app.store.find('scheduled_email', { contactId: id, status: 'pending' });
  // What is said of an event keeps its time before it.
  const early = rows
    .filter((row) => !row.anchor && row.kind !== 'event_notice' && dueMs(row) < limit)
    .toSorted((a, b) => dueMs(a) - dueMs(b));
  let moved = 0;
  for (const { id: rowId } of early) {
    const row = app.store.get('scheduled_email', rowId);
    // The steps of a sequence go along with its first, so that they don't all come on one day.
    if (!row || dueMs(row) >= limit) continue;
    const at = start + hourMs * moved++;
    const dueAt = new Date(at).toISOString();
    await queue.change(rowId, ['pending'], { dueAt, ...(row.sendAt && { sendAt: dueAt }) });
    await keepDistance(row, at);
  }
  for (const { id: rowId, dueAt } of rows)
    if (app.store.get('scheduled_email', rowId)?.dueAt !== dueAt) await queue.change(rowId, ['pending'], { oooShifted: true });
}

/** Fills what a contact and their company lack from the signature of a reply; nothing on file is replaced. */
export async function _sigHarvestApply(
  { store }: App,
  contact: Contact,
  { body = '', html = '', from = '' }: Pick<Email, 'body' | 'html' | 'from'>,
): Promise<void> {
  const found = _sigHarvest(body, html, contact.email || firstAddress(from), personName(contact));
  const lacks = (...fields: string[]): boolean => !firstText(contact, ...fields);
  const fields = {
    ...(found.linkedIn && lacks('linkedIn', 'linkedin_url') && { linkedIn: found.linkedIn }),
    ...(found.phone && lacks('phone', 'mobile') && { phone: found.phone }),
    ...(found.title && lacks('jobTitle', 'job_title', 'title') && { jobTitle: found.title }),
  };
  const why = { actor: 'system', reason: 'from a signature' };
  if (Object.keys(fields).length) await store.patch('contact', contact.id, fields, why);
  const company = store.get('company', contact.companyId ?? '');
  if (found.companyUrl && company && !firstText(company, 'companyUrl', 'url'))
    await store.patch('company', company.id, { companyUrl: found.companyUrl }, why);
}

/** The ids of a person's other records. Colleagues who share an address have names of their own. */
async function sameContacts(app: App, person: Contact): Promise<string[]> {
  const name = nameKey(personName(person));
  const found = (await sharingAddress(app, person)).flatMap(({ id }) => app.store.get('contact', id) ?? []);
  return found.flatMap((one) => {
    const other = nameKey(personName(one));
    return comparable(one.email) === comparable(person.email) && (!name || !other || name === other) ? one.id : [];
  });
}

/** A person who has left their company is written to no more; gives the number of mails cancelled. */
export async function markLeft(app: App, contactId: string): Promise<number> {
  const { store, use, now } = app;
  const person = store.get('contact', contactId);
  let cancelled = 0;
  for (const id of [contactId, ...(person ? await sameContacts(app, person) : [])]) {
    const status = isOptedOut(store.get('contact', id)?.status) ? {} : { status: 'inactive' };
    await store.patch('contact', id, { ...status, leftCompanyAt: new Date(now()).toISOString() }, bySystem);
    cancelled += await use(bounces).cancelPending(id, 'left company');
  }
  return cancelled;
}

/** Marks a send as one that came back; false when it was marked already, so that two reports of one mail act once. `soft` where its address is right. */
export async function markBounced(
  { store }: App,
  { id, trackId = '' }: EmailSend,
  at: string,
  kind: 'hard' | 'soft' = 'hard',
  told: { reason?: string; code?: string } = {},
): Promise<boolean> {
  if (store.get('email_send', id)?.status === 'bounced') return false;
  await Promise.all([
    store.patch('email_send', id, { status: 'bounced' }, bySystem),
    store.patch('email_track', trackId, { bounce: { kind, at, ...told }, ...(kind === 'hard' && { bounced: true }) }, bySystem),
  ]);
  return true;
}

/** A person who bounces again gets no second task beside the first. */
async function openFollowUp({ store, now }: App, contact: Contact, { to, reason = '' }: RelayReport, heading: string): Promise<void> {
  const fields = {
    subject: `${heading}: ${displayName('contact', contact) || contact.id} — ${to}`,
    notes: reason.slice(0, 300),
    date: new Date(now()).toISOString(),
  };
  const [open] = await store.find('activity', { contactId: contact.id, source: 'bounce', status: 'open' });
  const fresh = { activityType: 'follow_up', status: 'open', source: 'bounce', contactId: contact.id, companyId: contact.companyId ?? '' };
  if (open) await store.patch('activity', open.id, fields, bySystem);
  else await store.put('activity', { id: newId(`act_${now().toString(36)}`, 2), ...fresh, ...fields }, bySystem);
}

/** Whoever is reached at another address now leaves nothing to do about the one that was dead. */
export async function settleAddress({ store, now }: App, { action, table, record, previous }: Write): Promise<void> {
  if (table !== 'contact' || action !== 'update' || !previous || !isOutOfReach(previous) || isOutOfReach(record)) return;
  if (!record['email'] || comparable(record['email']) === comparable(previous['email'])) return;
  const at = new Date(now()).toISOString();
  for (const { id } of await store.find('activity', { contactId: record.id, source: 'bounce', status: 'open' }))
    await store.patch('activity', id, { status: 'done', completedAt: at }, bySystem);
  for (const { id, contactId, fixedAt } of store.getAll('relay_bounce'))
    if (contactId === record.id && !fixedAt) await store.patch('relay_bounce', id, { fixedAt: at, fixedVia: 'another address' }, bySystem);
}

export const needsUser = ({ exhausted, kind }: RelayOutcome): boolean => exhausted || kind === 'left';

/** Writes on a person what came back from them, and gives the user a task where they have to act. */
export async function tellOfOutcome(app: App, contact: Contact, report: RelayReport, outcome: RelayOutcome): Promise<void> {
  const heading = outcome.kind === 'left' ? 'Left the company' : 'Email bounced';
  if (needsUser(outcome)) await openFollowUp(app, contact, { ...report, to: outcome.to }, heading);
  await app.use(notes).addNoteToEntity('contact', contact.id, { text: noteText(report, outcome), kind: 'bounce', system: true });
}

/** Gives up an address that takes no mail, and says so on its person. `send` goes again where they have another one. */
export async function giveUpAddress(app: App, contact: Contact, report: RelayReport, send: EmailSend | null): Promise<Bounced> {
  const outcome = await app.use(bounces).handleBounce(contact.id, report.to, send);
  await tellOfOutcome(app, contact, report, { to: report.to, kind: 'hard', contactId: contact.id, ...outcome });
  return outcome;
}
