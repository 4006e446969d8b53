import type { Activity } from '#book/notes/shared/activity.ts';
import type { Note } from '#book/notes/shared/note.ts';
import type { Client } from './book.ts';
import type { Calendar } from './calendar.ts';
import { calls, meetings, notes, tasks } from './conversations.ts';
import { makeFiller } from './fill.ts';
import { randomOf, type Random } from './random.ts';

export function makeNote(at: number, { company }: Client, calendar: Calendar): Note {
  const random = randomOf('note', at);
  const date = calendar.working(-random.whole(0, 360), random);
  return {
    id: `note-${at + 1}`,
    cardId: `Card-note-${at + 1}`,
    entityType: 'company',
    entityId: company.id,
    companyId: company.id,
    text: makeFiller(company, random)(random.pick(notes)),
    date,
    createdBy: company.accountOwner ?? '',
    createdAt: date,
    updatedAt: date,
  };
}

/** Two in five are still to come; one in six of those is late. */
function whenAndWhat(calendar: Calendar, random: Random): Partial<Activity> {
  const isOpen = random.chance(0.4);
  const days = isOpen ? random.whole(-3, 18) : -random.whole(0, 340);
  if (isOpen) return { status: 'open', date: calendar.at(days, random.whole(8, 16), 30), dueDate: calendar.day(days) };
  const date = calendar.working(days, random);
  return { status: 'done', date, dueDate: date.slice(0, 10), completedAt: date };
}

function kindOf(random: Random): Partial<Activity> {
  const activityType = random.pick(['call', 'call', 'task', 'task', 'meeting']);
  if (activityType === 'task') return { activityType, subject: random.pick(tasks) };
  if (activityType === 'meeting') return { activityType, subject: random.pick(meetings) };
  const [subject, outcome] = random.pick(calls);
  return { activityType, subject, notes: outcome };
}

/** A meeting to come has its hour; most are the customer's invitation. */
function invitation(at: number, { date = '' }: Partial<Activity>, { people }: Client, random: Random): Partial<Activity> {
  const [host, ...others] = people;
  const meetingEnd = new Date(Date.parse(date) + 45 * 60_000).toISOString();
  const slot = { meetingStart: date, meetingEnd, meetingDurationMin: 45 };
  if (!host?.email || random.chance(0.3)) return slot;
  const attendees = others.slice(0, 3).map(({ email = '', firstName, lastName }) => ({ email, name: `${firstName} ${lastName}` }));
  return { ...slot, icsUid: `ics:meeting-${at}@${host.email.split('@')[1]}:${date}`, icsOrganizer: host.email, icsSequence: 0, attendees };
}

/** A meeting that is over was held, and the log knows it in one of three ways. */
function held({ date = '' }: Partial<Activity>, random: Random): Partial<Activity> {
  const meetingEnd = new Date(Date.parse(date) + 45 * 60_000).toISOString();
  return { meetingStart: date, meetingEnd, outcome: 'held', heldVia: random.pick(['auto', 'auto', 'recording', 'user']) };
}

export function makeActivity(at: number, client: Client, calendar: Calendar): Activity {
  const { company, people } = client;
  const random = randomOf('activity', at);
  const fill = makeFiller(company, random);
  const { subject = '', notes: outcome, ...kind } = kindOf(random);
  const when = whenAndWhat(calendar, random);
  return {
    id: `activity-${at + 1}`,
    cardId: `Card-activity-${at + 1}`,
    entityType: 'company',
    entityId: company.id,
    companyId: company.id,
    contactId: random.pick(people)?.id,
    ...kind,
    subject: fill(subject),
    ...(outcome && when.status === 'done' && { notes: fill(outcome) }),
    ...when,
    ...(kind.activityType === 'meeting' && (when.status === 'open' ? invitation(at, when, client, random) : held(when, random))),
    createdBy: company.accountOwner ?? '',
    createdAt: when.completedAt ?? calendar.working(-random.whole(1, 20), random),
  };
}
