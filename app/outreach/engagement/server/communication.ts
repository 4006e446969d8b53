import type { Contact } from '#book/contacts/shared/contact.ts';
import type { App } from '#core/server/app.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { accountMail } from '#mail/mailbox/server/door.ts';
import { _mailHappened, otherAddress, wasSent, type Email, type EmailSend } from '#mail/mailbox/shared/message.ts';
import { activitiesWith } from '#book/notes/server/door.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { addressesOf } from '#outreach/tracking/shared/engagement.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';
import { heldActivity, type Tally } from '../shared/contact-comm.ts';
import type { CommunicationMetrics } from '../shared/ratings.ts';

/** What went back and forth with one person; times in milliseconds, 0 for never. */
export interface Communication extends Required<Omit<CommunicationMetrics, 'daysSinceLastTouch'>> {
  lastAt: number;
  /** When they last wrote, met or talked. */
  lastAnswerAt: number;
}

export function addUp(all: Iterable<Communication>): Communication {
  const sum: Communication = { outbound: 0, inbound: 0, meetings: 0, activities: 0, lastAt: 0, lastAnswerAt: 0 };
  for (const one of all) {
    for (const key of ['outbound', 'inbound', 'meetings', 'activities'] as const) sum[key] += one[key];
    for (const key of ['lastAt', 'lastAnswerAt'] as const) sum[key] = Math.max(sum[key], one[key]);
  }
  return sum;
}

export function metricsOf({ lastAt, ...counts }: Communication, now: number): CommunicationMetrics {
  return { ...counts, daysSinceLastTouch: lastAt ? Math.max(0, Math.floor((now - lastAt) / 86_400_000)) : null };
}

interface Touch {
  /** Ids and addresses of those it was with. */
  who: (string | undefined)[];
  counts: Tally[];
  at: string | undefined;
  /** The user's doing alone, such as a text: it tells nothing of an answer. */
  oneSided: boolean;
}

const written = /^(?:text|sms|linkedin)$/i;

function mailTouch(mail: Email & EmailSend, out: boolean): Touch {
  const other = mail.email || mail.addr || otherAddress(mail);
  const everyone = out ? _emailHeaderAddrs([mail.to ?? ''].flat().join()).map(({ email }) => email) : [];
  return {
    who: [other, ...everyone, mail.contactId],
    counts: [out ? 'outbound' : 'inbound'],
    at: mail.sentAt || mail.date,
    oneSided: out,
  };
}

function activityTouches(activity: Activity): Touch[] {
  const held = heldActivity(activity);
  const oneSided = written.test(activity.activityType ?? '');
  return held ? [...new Set([activity.contactId, ...(activity.contactIds ?? [])])].map((id) => ({ who: [id], ...held, oneSided })) : [];
}

/** Whether a note of texts holds one of theirs. */
export const theyTexted = ({ kind, text, contactName }: Note): boolean => kind === 'text' && Boolean(text?.includes(` — ${contactName}: `));

const textTouch = (note: Note): Touch => ({ who: [note.entityId], counts: ['activities'], at: note.date, oneSided: !theyTexted(note) });

interface With {
  /** The account whose activities count, also where they name several of its people. */
  companyId: string;
  people: readonly Contact[];
}

/** Each mail once: what the app sent comes back from the mailbox as a copy. */
async function touchesOf({ store, use }: App, { companyId, people }: With): Promise<Touch[]> {
  const contactId = people.map(({ id }) => id);
  const [{ email: synced, email_send: rows }, activities, notes] = await Promise.all([
    use(accountMail)('', people),
    activitiesWith(store, contactId, { companyId: companyId ? [companyId] : [] }),
    store.findAny('note', { entityId: contactId }),
  ]);
  const own = rows.filter(_mailHappened);
  const known = new Set(own.flatMap(({ messageId }) => messageId || []));
  // An absence note or a newsletter is nobody's answer.
  const copies = synced.filter((mail) => (!mail.messageId || !known.has(mail.messageId)) && (wasSent(mail) || isWritten(mail)));
  return [
    ...own.map((mail) => mailTouch(mail, mail.status !== 'received')),
    ...copies.map((mail) => mailTouch(mail, wasSent(mail))),
    ...activities.flatMap(activityTouches),
    ...notes.filter(({ kind }) => kind === 'text').map(textTouch),
  ];
}

/** Adds up, for each of these people, the mails and the held meetings and calls that are filed with their account. */
export async function communicationWith(app: App, wanted: With): Promise<Map<string, Communication>> {
  const { people } = wanted;
  const found = new Map(people.map(({ id }) => [id, addUp([])]));
  const known = new Map(
    people.flatMap((person) => [person.id.toLowerCase(), ...addressesOf(person)].map((key) => [key, person.id] as const)),
  );
  for (const { who, counts, at, oneSided } of await touchesOf(app, wanted)) {
    const theirs = new Set(who.flatMap((key) => known.get(key?.toLowerCase() ?? '') ?? []));
    const time = Date.parse(at ?? '') || 0;
    // One person answers; several may have been written to.
    for (const id of counts.includes('inbound') ? [...theirs].slice(0, 1) : theirs) {
      const own = found.get(id)!;
      for (const count of counts) own[count]++;
      own.lastAt = Math.max(own.lastAt, time);
      if (!oneSided) own.lastAnswerAt = Math.max(own.lastAnswerAt, time);
    }
  }
  return found;
}
