import type { Contact } from '#book/contacts/shared/contact.ts';
import type { App } from '#core/server/app.ts';
import type { Store } from '#core/server/store.ts';
import { tableName, type BaseRecord } from '#core/shared/records.ts';
import { accountMail } from '#mail/mailbox/server/door.ts';
import { _mailHappened, wasSent, type Email, type EmailSend } from '#mail/mailbox/shared/message.ts';
import { activitiesWith } from '#book/notes/server/door.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { noteWhen } from '#book/notes/shared/note-when.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { loggedActivityId } from '#book/notes/shared/promise.ts';
import { addressesOf } from '#outreach/tracking/shared/engagement.ts';
import type { TrackedOpens } from '#outreach/tracking/shared/open-suspect.ts';
import { genuineOpens } from '#outreach/tracking/shared/scanner-clicks.ts';
import { autoReplySubject } from '#outreach/tracking/shared/replies.ts';
import { typeOf } from '#outreach/sequences/shared/queue-routes.ts';
import { hasStatus } from '#outreach/sequences/shared/scheduled-email.ts';
import { reachedNobody } from '../shared/contact-comm.ts';
import type { ScheduledSend, Touch } from '../shared/contact-relationship.ts';

function mailTouch(mail: Email & EmailSend, sent: boolean): Touch {
  const type = sent ? 'sent' : autoReplySubject.test(mail.subject ?? '') ? 'auto' : 'in';
  return { type, date: mail.sentAt || mail.date || '', ...(mail.subject && { subject: mail.subject }) };
}

/** Each mail once: what the app sent comes back from the mailbox as a copy. */
async function mails(app: App, contact: Contact): Promise<Touch[]> {
  const { email: synced, email_send: sends } = await app.use(accountMail)('', [contact]);
  const own = sends.filter(_mailHappened);
  const known = new Set(own.flatMap(({ messageId }) => messageId || []));
  const copies = synced.filter(({ messageId }) => !messageId || !known.has(messageId));
  return [...own.map((mail) => mailTouch(mail, mail.status !== 'received')), ...copies.map((mail) => mailTouch(mail, wasSent(mail)))];
}

interface Tracked extends TrackedOpens, BaseRecord {
  clickCount?: number;
  firstClickAt?: string;
  lastClickAt?: string;
  clickSuspect?: boolean;
}

/** The first and the last time that each tracked mail was opened or clicked. */
async function readings(store: Store, contact: Contact): Promise<Touch[]> {
  // What they read as a lead stands under the lead's id.
  const tracked = (await store.findAny(tableName('email_track'), { contactId: [contact.id], toKey: addressesOf(contact) })) as Tracked[];
  return tracked.flatMap((mail): Touch[] => {
    const opened = Number(mail.openCount) > 0 ? [mail.firstOpenAt, mail.lastOpenAt] : [];
    const clicked = Number(mail.clickCount) > 0 && !mail.clickSuspect ? [mail.firstClickAt, mail.lastClickAt] : [];
    const times = (all: unknown[]): string[] => [...new Set(all.flatMap((time) => (time ? String(time) : [])))];
    const suspect = !genuineOpens(mail);
    return [
      ...times(opened).map((date): Touch => ({ type: 'open', date, ...(suspect && { suspect }) })),
      ...times(clicked).map((date): Touch => ({ type: 'click', date })),
    ];
  });
}

const alone = /task|follow|internal/i;
const meets = /meet|demo|visit|on-?site/i;

/** What the user did with them; work that is planned, or that the user does alone, is no touch. */
function activityTouch(activity: Activity): Touch[] {
  const { activityType: actType = '', subject, status, completedAt, meetingStart, date } = activity;
  const isDone = Boolean(completedAt) || /^(done|completed|closed)$/i.test(status ?? '');
  if (!isDone || alone.test(actType)) return [];
  const when = { date: meetingStart || completedAt || date || '' };
  const reached = reachedNobody(activity) && { attempt: true };
  if (meets.test(actType)) return [{ type: 'meeting', ...when, ...(subject && { subject }), ...reached }];
  return [{ type: 'activity', channel: 'activity', ...when, ...(actType && { actType }), ...reached }];
}

const noteAbout = { type: 'note', channel: 'note' } as const;
/** A note of texts is what was said to one another, and not about them. */
const texted = { type: 'activity', channel: 'activity', actType: 'text' } as const;

/** Every touch with a person that is on file, the oldest first, and the notes about them. */
export async function touchesWith(app: App, contact: Contact): Promise<{ touches: Touch[]; notes: Note[] }> {
  const { store } = app;
  const { id: contactId } = contact;
  const [written, read, activities, notes] = await Promise.all([
    mails(app, contact),
    readings(store, contact),
    activitiesWith(store, [contactId]),
    store.findAny('note', { contactId: [contactId], entityId: [contactId] }),
  ]);
  const had = activities.map((activity) => ({ id: activity.id, touches: activityTouch(activity) }));
  const logged = new Set(had.flatMap(({ id, touches }) => (touches.length ? id : [])));
  // A note that tells of a call is that call.
  const noted = notes
    .filter((note) => !note.system && !note.promptName && !logged.has(loggedActivityId(note)))
    .map((note): Touch => ({ ...(note.kind === 'text' ? texted : noteAbout), date: noteWhen(note, app.now()) }));
  const all = [...written, ...read, ...had.flatMap(({ touches }) => touches), ...noted].filter(
    ({ date }) => !Number.isNaN(Date.parse(date)),
  );
  return { touches: all.toSorted((a, b) => Date.parse(a.date) - Date.parse(b.date)), notes };
}

/** What will be sent to them if nobody stops it, the next first. */
export async function scheduledFor(store: Store, contactId: string): Promise<ScheduledSend[]> {
  const rows = await store.find('scheduled_email', { contactId });
  const sends = rows
    .filter((row) => hasStatus(row, ['pending', 'handed']))
    .map(({ dueAt = '', sequenceId, sequenceName, stepNum, totalSteps, subjectOverride, inlineSubject, followupName }): ScheduledSend => {
      const subject = subjectOverride || inlineSubject || followupName;
      return {
        date: dueAt,
        kind: typeOf({ sequenceId }),
        ...(sequenceName && { sequenceName }),
        ...(stepNum && { stepNum }),
        ...(totalSteps && { totalSteps }),
        ...(subject && { subject }),
      };
    });
  return sends.toSorted((a, b) => a.date.localeCompare(b.date));
}
