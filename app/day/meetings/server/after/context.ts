/** All that is known of one meeting and of those it was with. */
import type { App } from '#core/server/app.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { isTableName } from '#core/shared/records.ts';
import { dealsAt } from '#book/companies/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { deals as dealsOf } from '#book/deals/server/door.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { nameOf } from '#book/documents/shared/document.ts';
import { categoryOf } from '#book/documents/shared/document-category.ts';
import type { Transcript } from '#book/memory/shared/transcript.ts';
import { notes } from '#book/notes/server/door.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { _zvNoteIsTx } from '#book/notes/shared/row.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Attendee } from '#day/calendar/shared/meeting.ts';
import { _msgvIsRobot } from '#mail/inbox/shared/turns/names.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { whyNoMail } from '#outreach/sequences/server/door.ts';
import type { AfterView, Recipient } from '../../shared/after.ts';
import { _meetAttendance } from '../live/attendance.ts';
import { accountOf, gone } from '../log/log.ts';
import { recordOf } from '../log/notes.ts';
import { dealsOn } from '../prep/doc/facts.ts';

export interface Context extends Pick<AfterView, 'company' | 'to' | 'others' | 'pricingDocs'> {
  meeting: Activity;
  transcript: Transcript | null;
  txNote: Note | null;
  /** What else was written on the meeting. */
  notes: Note[];
  opps: Opportunity[];
  /** The deal whose price goes into the mail. */
  opp: Opportunity | null;
  /** People of several companies were there: what one pays is no news for the others. */
  isMixed: boolean;
  now: number;
}

/** What was noted on a meeting, with when. */
export function notedOn({ notes: noted, now }: Pick<Context, 'notes' | 'now'>): { text: string; written: Date }[] {
  return noted.flatMap((note) => {
    const text = textOf(note).trim();
    return text ? { text, written: new Date(note.createdAt || now) } : [];
  });
}

const most = { others: 30, documents: 10 };
/** So many looks at the meeting's window tell who was not there. */
const enoughSamples = 3;

/** The names of the invited who were not seen in a meeting that was watched; an address is no name to be seen by. */
async function missedBy({ store }: App, meeting: Activity): Promise<ReadonlySet<string>> {
  const watched = (await store.find('detected_meeting', { activityId: meeting.id })).at(-1);
  const attendance = (watched?.roster?.samples ?? 0) < enoughSamples ? null : _meetAttendance(watched!, meeting);
  const absent = attendance?.attended.length ? attendance.absent : [];
  return new Set(absent.flatMap(({ name }) => (name.includes('@') ? [] : name)));
}

/** Those who were there, and everyone else at the account, each with an address. */
async function peopleOf(app: App, meeting: Activity, companyId: string): Promise<Pick<Context, 'to' | 'others'>> {
  const { store } = app;
  const own = _ownMailIdentity(app.loadConfig());
  const recipient = (contact: Contact): Recipient => ({ email: firstAddress(contact.email ?? ''), name: displayName('contact', contact) });
  const colleagues = companyId ? (await store.findAny('contact', { companyId: [companyId], partnerId: [companyId] })).map(recipient) : [];
  const ids = [meeting.contactId, ...(meeting.contactIds ?? [])].filter((id) => id !== undefined);
  const lead = meeting.entityType === 'lead' ? store.get('lead', meeting.entityId ?? '') : null;
  const there = [...store.findLeanIds('contact', ids).map(recipient), ...(lead ? [recipient(lead)] : [])];
  const invited = Array.isArray(meeting.attendees) ? (meeting.attendees as unknown[]) : [];
  const guests = invited.map((guest): Recipient => {
    const { email, name } = typeof guest === 'string' ? { email: guest, name: '' } : (Object(guest) as Partial<Recipient>);
    const address = firstAddress(String(email ?? ''));
    return { email: address, name: colleagues.find((one) => one.email === address)?.name || String(name ?? '') };
  });
  const isPerson = ({ email }: Recipient): boolean => !_msgvIsRobot(email) || colleagues.some((one) => one.email === email);
  const onCalendar = meeting.gcalEventId ? await store.find('meeting', { gcalId: meeting.gcalEventId }) : [];
  const answered = [...invited, ...onCalendar.flatMap(({ attendees = [] }) => attendees)].map((one) => Object(one) as Partial<Attendee>);
  const missed = await missedBy(app, meeting);
  const isAway = ({ name = '', response }: Partial<Attendee>): boolean => response === 'declined' || missed.has(name);
  const stayedAway = new Set(answered.flatMap((one) => (isAway(one) ? firstAddress(one.email ?? '') : [])));
  const came = [...there, ...guests.filter(isPerson)].filter(({ email }) => !stayedAway.has(email));
  const seen = new Set(['', ...own.emails]);
  const others = (people: readonly Recipient[]): Recipient[] =>
    people.filter(({ email }) => !own.domains.includes(_domainFromEmail(email)) && !seen.has(email) && seen.add(email));
  const rated = await Promise.all(others(came).map(async (one) => ({ ...one, why: await whyNoMail(app, one.email) })));
  const barred = rated.filter(({ why }) => why);
  const to = rated.flatMap(({ why, ...one }) => (why ? [] : one));
  return { to, others: [...barred, ...others(colleagues)].slice(0, most.others) };
}

/** Whether people of more than one company take part in a meeting. */
function isMixed({ store }: App, { contactIds = [] }: Activity): boolean {
  const companies = store
    .findLeanIds('contact', contactIds)
    .flatMap(({ companyId = '' }) => (store.get('company', companyId) ? companyId : []));
  return new Set(companies).size > 1;
}

async function pricingDocsOf({ store }: App, companyId: string): Promise<Context['pricingDocs']> {
  if (!companyId) return [];
  const filed = await store.findAny('document', { entityId: [companyId], companyId: [companyId] });
  return filed
    .filter((one) => categoryOf(one) === 'Proposal')
    .toSorted((a, b) => (b.uploadedAt ?? '').localeCompare(a.uploadedAt ?? ''))
    .slice(0, most.documents)
    .map((one) => ({ id: one.id, name: nameOf(one) }));
}

/** Somebody who works nowhere, such as the buyer of a home, has deals of their own. */
async function dealsAround(app: App, meeting: Activity, companyId: string): Promise<Opportunity[]> {
  if (companyId) return dealsAt(app.store, companyId);
  const [type, id] = recordOf(meeting);
  const named = app.store.get('opportunity', meeting.opportunityId || meeting.oppId || '');
  const theirs = id && isTableName(type) ? await dealsOn(app, { type, id }) : [];
  const all = [...(named ? [named] : []), ...theirs].filter((deal) => !deal.companyId);
  return [...new Map(all.map((deal) => [deal.id, deal])).values()];
}

export async function gather(app: App, activityId: string): Promise<Context> {
  const { store } = app;
  const meeting = store.get('activity', activityId);
  if (!meeting) throw new Error(gone);
  const { transcriptId = '', opportunityId, oppId, contactId = '' } = meeting;
  const companyId = accountOf(meeting) || firstText(store.get('contact', contactId) ?? {}, 'companyId', 'partnerId');
  const home = companyId ? app.use(notes).homeOf(companyId) : null;

  // A meeting names a transcript, or a note that holds one.
  const written = await store.find('note', { activityId });
  const txNote = store.get('note', transcriptId) ?? written.find(_zvNoteIsTx) ?? null;
  const transcript = store.get('transcript', transcriptId) ?? store.get('transcript', txNote?.transcriptId ?? '');

  const deals = await dealsAround(app, meeting, companyId);
  const newest = deals.toSorted((a, b) => (b.updatedAt ?? '').localeCompare(a.updatedAt ?? ''));
  const own = newest.filter(({ id }) => id === (opportunityId || oppId));
  const open = newest.filter(isOpen);
  const people = await peopleOf(app, meeting, companyId);
  // Of several, it was about the one that those who came take part in.
  const came = new Set(people.to.map(({ email }) => email));
  const isTheirs = (deal: Opportunity): boolean =>
    app
      .use(dealsOf)
      .peopleOn(deal)
      .some(({ email }) => came.has(firstAddress(email ?? '')));
  const opps = [...new Set([...own, ...open.filter(isTheirs), ...open, ...newest])];
  return {
    meeting,
    transcript,
    txNote,
    notes: written.filter(({ id }) => id !== txNote?.id),
    company: home && { id: home.id, name: home.name },
    ...people,
    opps,
    opp: own[0] ?? opps.find(isOpen) ?? null,
    isMixed: isMixed(app, meeting),
    pricingDocs: await pricingDocsOf(app, companyId),
    now: app.now(),
  };
}
