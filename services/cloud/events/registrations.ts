// The guests of the pages: seats, the waiting list, and what their hosts ask about them.
import { z } from 'zod';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { mayBeSameFirstName } from '#book/contacts/shared/same-person.ts';
import type {
  EventOperations,
  GuestOperations,
  PageStats,
  PublishedPage,
  Registration,
  RegistrationStatus,
} from '#packs/events/shared/function.ts';
import { alsoThere } from '#packs/events/shared/page-design.ts';
import type { Caller } from '../callers.ts';
import { Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { cutTo, hour, mailAddress, randomHex, spend } from '../rooms/room.ts';
import { mailCancelled, mailConfirmation, mailWaiting } from './guest-mail.ts';
import {
  contentOf,
  findPage,
  forGuests,
  forHosts,
  isFull,
  isSpokenFor,
  openPage,
  ownPage,
  ref,
  takenSeats,
  token,
  waitingGuests,
} from './pages.ts';

export const registrationTables = `CREATE TABLE IF NOT EXISTS event_registrations (
    token TEXT NOT NULL, id TEXT NOT NULL, email TEXT NOT NULL, name TEXT NOT NULL, company TEXT NOT NULL, answers TEXT NOT NULL,
    ref TEXT NOT NULL, status TEXT NOT NULL, confirmed INTEGER NOT NULL, key TEXT NOT NULL, at INTEGER NOT NULL, changedAt INTEGER NOT NULL,
    PRIMARY KEY (token, id), UNIQUE (token, email));
  CREATE INDEX IF NOT EXISTS event_registrations_changed ON event_registrations (changedAt);
  CREATE INDEX IF NOT EXISTS event_registrations_of_page ON event_registrations (token, changedAt);
  CREATE TABLE IF NOT EXISTS event_cancellations (token TEXT NOT NULL, id TEXT NOT NULL, count INTEGER NOT NULL, PRIMARY KEY (token, id));`;

export interface Guest {
  token: string;
  id: string;
  email: string;
  name: string;
  company: string;
  answers: string;
  ref: string;
  status: RegistrationStatus;
  confirmed: number;
  /** Known to the guest alone, from their own mail. */
  key: string;
  at: number;
  changedAt: number;
}

const atOnce = 500;
/** Anybody can name any address, so nobody can be flooded. */
const mailsToOne = { most: 6, perMs: hour };
/** A form that comes again so soon, with nothing new in it, is one whose answer got lost on the way. */
const repeatMs = 10 * 60_000;
const signUpsOfPage = { most: 600, perMs: hour };

/** Rises with each change and never falls behind the clock, so an install's cursor outlives even a lost database. */
const nextChange = 'max(@now, (SELECT coalesce(max(changedAt), 0) + 1 FROM event_registrations))';

/** Whether a mail has told them of their seat; who waits was told only that. */
const isConfirmed = ({ status, confirmed }: Guest): boolean => status !== 'waitlist' && confirmed === 1;

function asRegistration(guest: Guest): Registration {
  const { token: eventToken, id, email, name, company, status, at, changedAt } = guest;
  const answers = JSON.parse(guest.answers) as Registration['answers'];
  const confirmed = isConfirmed(guest);
  return { eventToken, id, email, name, company, status, at, changedAt, answers, ref: guest.ref, confirmed };
}

function guestBy({ db }: Cloud, page: string, field: 'id' | 'email', value: string): Guest | undefined {
  return db.prepare<[string, string], Guest>(`SELECT * FROM event_registrations WHERE token = ? AND ${field} = ?`).get(page, value);
}

function setStatus({ db, now }: Cloud, guest: Guest, status: RegistrationStatus): Guest {
  const sql = `UPDATE event_registrations SET status = @status, confirmed = 0, changedAt = ${nextChange} WHERE token = @token AND id = @id RETURNING *`;
  return db.prepare(sql).get({ status, token: guest.token, id: guest.id, now: now() }) as Guest;
}

/** From 1, the longest waiting first; 0 for who isn't waiting. */
function positionOf({ db }: Cloud, { token: page, id, status }: Guest): number {
  if (status !== 'waitlist') return 0;
  const ids = db.prepare("SELECT id FROM event_registrations WHERE token = ? AND status = 'waitlist' ORDER BY rowid").pluck().all(page);
  return ids.indexOf(id) + 1;
}

interface SignUp {
  name: string;
  email: string;
  company: string;
  answers: { [key: string]: string };
  ref: string;
}

/**
 * Who sends the form again has something to add, such as what they can't eat. What they leave empty stays as they said before.
 * It counts as a new registration all the same, for the host may have deleted the one before; its row, and so a place in the waiting
 * list, stays.
 */
function answeredAgain({ db, now }: Cloud, guest: Guest, answers: SignUp['answers']): Guest {
  const all = JSON.stringify({ ...(JSON.parse(guest.answers) as SignUp['answers']), ...answers });
  const sql = `UPDATE event_registrations SET answers = @all, at = @now, changedAt = ${nextChange} WHERE token = @token AND id = @id RETURNING *`;
  return db.prepare(sql).get({ all, token: guest.token, id: guest.id, now: now() }) as Guest;
}

/** Couples and assistants sign several people up with one address. It has one seat, so the host must see who else counts on one. */
function withOther({ name, answers }: Guest, sent: SignUp): SignUp['answers'] {
  const others = (JSON.parse(answers) as SignUp['answers'])[alsoThere]?.split(', ') ?? [];
  const isKnown = [name, ...others].some((one) => mayBeSameFirstName(firstNameOf(one), firstNameOf(sent.name)));
  return isKnown ? sent.answers : { ...sent.answers, [alsoThere]: [...others, sent.name].join(', ').slice(0, 2000) };
}

interface SignedUp {
  guest: Guest;
  isNew: boolean;
  /** They said nothing that was not known, and did so just before. */
  isRepeat?: boolean;
}
/** One transaction finds the free seat and takes it, so that the last one goes to one guest. */
function signUp(cloud: Cloud, page: string, content: PublishedPage, sent: SignUp, onlyWaiting = false): SignedUp {
  const { db, now } = cloud;
  return db.transaction(() => {
    const before = guestBy(cloud, page, 'email', sent.email);
    if (before && before.status !== 'unregistered') {
      const guest = answeredAgain(cloud, before, withOther(before, sent));
      return { guest, isNew: false, isRepeat: guest.answers === before.answers && now() - before.at < repeatMs };
    }
    const status = onlyWaiting || isSpokenFor(cloud, page, content) ? 'waitlist' : 'registered';
    const row = {
      ...sent,
      answers: JSON.stringify(sent.answers),
      token: page,
      id: before?.id ?? randomHex(8),
      key: randomHex(12),
      status,
      now: now(),
    };
    const sql = `INSERT OR REPLACE INTO event_registrations
      VALUES (@token, @id, @email, @name, @company, @answers, @ref, @status, 0, @key, @now, ${nextChange}) RETURNING *`;
    return { guest: db.prepare(sql).get(row) as Guest, isNew: true };
  })();
}

function noteConfirmed({ db, now }: Cloud, { token: page, id }: Guest): void {
  db.prepare(`UPDATE event_registrations SET confirmed = 1, changedAt = ${nextChange} WHERE token = @page AND id = @id`).run({
    page,
    id,
    now: now(),
  });
}

/** Whether the guest's mail went; a seat stands without it. */
async function tell(cloud: Cloud, page: PublishedPage, guest: Guest): Promise<boolean> {
  if (page.walkIn) {
    // They stand at the door.
    noteConfirmed(cloud, guest);
    return false;
  }
  const isWaiting = guest.status === 'waitlist';
  const mailed = await (isWaiting ? mailWaiting(cloud, page, guest, positionOf(cloud, guest)) : mailConfirmation(cloud, page, guest));
  if (mailed && !guest.confirmed) noteConfirmed(cloud, guest);
  return mailed;
}

/** Only what the form asks is kept, and what it requires must be there. */
function checkedAnswers({ form }: PublishedPage, given: { [key: string]: string }): { [key: string]: string } {
  const answers = form.map((field) => ({ ...field, answer: (given[field.key] ?? '').trim().slice(0, 2000) }));
  const missing = answers.find(({ required, answer }) => required && !answer);
  if (missing) throw new Refusal(400, `Please answer “${missing.label}”.`, { field: missing.key });
  return Object.fromEntries(answers.flatMap(({ key, answer }) => (answer ? [[key, answer]] : [])));
}

async function register(sent: GuestOperations['register'][0], cloud: Cloud): Promise<GuestOperations['register'][1]> {
  const { content } = openPage(cloud, sent.eventToken);
  if (!sent.name) throw new Refusal(400, 'Please enter your name.', { field: 'name' });
  const answers = checkedAnswers(content, sent.answers);
  spend(cloud, `sign-ups of ${sent.eventToken}`, signUpsOfPage);
  spend(cloud, `mail to ${sent.email}`, mailsToOne);
  const { guest, isRepeat } = signUp(cloud, sent.eventToken, content, { ...sent, answers });
  const joinUrl = (guest.status === 'registered' && content.brand.page?.virtual?.joinUrl) || '';
  const isTold = isRepeat && guest.confirmed === 1;
  const mailed = isTold ? !content.walkIn : await tell(cloud, content, guest);
  return { status: guest.status, position: positionOf(cloud, guest), mailed, joinUrl };
}

async function cancel({ eventToken, id, key }: GuestOperations['cancel'][0], cloud: Cloud): Promise<object> {
  const [page, guest] = [findPage(cloud, eventToken), guestBy(cloud, eventToken, 'id', id)];
  if (!page || guest?.key !== key) throw new Refusal(404, 'This link is not valid any more.');
  if (guest.status !== 'unregistered') await mailCancelled(cloud, contentOf(page), setStatus(cloud, guest, 'unregistered'));
  return {};
}

function ownGuest(cloud: Cloud, caller: Caller, eventToken: string, id: string): { guest: Guest; content: PublishedPage } {
  const page = ownPage(cloud, caller, eventToken);
  const guest = guestBy(cloud, eventToken, 'id', id);
  if (!guest) throw new Refusal(404, 'That registration is not on the page.');
  return { guest, content: contentOf(page) };
}

type Stats = Omit<PageStats, 'cursor' | 'more'>;
function statsOf(cloud: Cloud, page: string): Stats {
  const { db, now } = cloud;
  const sums = (by: 'ref' | 'day' | 'substr(day, 1, 10)', since = ''): [string, number][] =>
    db.prepare(`SELECT ${by}, sum(count) FROM event_views WHERE token = ? AND day >= ? GROUP BY 1`).raw().all(page, since) as [
      string,
      number,
    ][];
  const byRef = sums('ref');
  const dayBefore = (days: number): string => new Date(now() - days * 24 * hour).toISOString().slice(0, 10);
  return {
    eventToken: page,
    regCount: takenSeats(cloud, page),
    waiting: waitingGuests(cloud, page),
    views: byRef.reduce((sum, [, views]) => sum + views, 0),
    viewsByRef: Object.fromEntries(byRef.filter(([person]) => person)),
    viewsByDay: Object.fromEntries(sums('substr(day, 1, 10)', dayBefore(7))),
    viewsByHour: Object.fromEntries(sums('day', dayBefore(8))),
  };
}

function pull({ pages }: EventOperations['regsPull'][0], cloud: Cloud, { email }: Caller): EventOperations['regsPull'][1] {
  const { db } = cloud;
  const changed = db.prepare<[string, number, number], Guest>(
    'SELECT * FROM event_registrations WHERE token = ? AND changedAt > ? ORDER BY changedAt LIMIT ?',
  );
  const own = Object.entries(pages).filter(([page]) => findPage(cloud, page)?.owner === email);
  for (const [page, { held }] of own) db.prepare('UPDATE event_pages SET held = ? WHERE token = ? AND held <> ?').run(held, page, held);
  const found = own.map(([page, { since }]) => ({ page, since, rows: changed.all(page, since, atOnce) }));
  const countAll = db.prepare('SELECT count(*) FROM event_registrations WHERE token = ?').pluck();
  return {
    registrations: found.flatMap(({ rows }) => rows.map(asRegistration)),
    pages: found.map(({ page, since, rows }) => ({
      ...statsOf(cloud, page),
      cursor: rows.at(-1)?.changedAt ?? since,
      more: rows.length === atOnce,
    })),
    total: own.reduce((sum, [page]) => sum + (countAll.get(page) as number), 0),
  };
}

function forget({ ids, deletedAt }: EventOperations['regsAck'][0], { db }: Cloud, { email }: Caller): EventOperations['regsAck'][1] {
  const sql = 'DELETE FROM event_registrations WHERE token = ? AND id = ? AND token IN (SELECT token FROM event_pages WHERE owner = ?)';
  const more = ['cancellations', 'checkins', 'feedback'].map((table) => db.prepare(sql.replace('registrations', table)));
  // Who registered again since then has a seat.
  const removeOne = db.prepare(`${sql} AND at <= ?`);
  const pairs = ids.map((id) => id.split(':'));
  for (const [page = '', id = ''] of pairs) for (const one of more) one.run(page, id, email);
  return {
    removed: pairs.reduce(
      (removed, [page = '', id = '']) =>
        removed + removeOne.run(page, id, email, deletedAt?.[`${page}:${id}`] ?? Number.MAX_SAFE_INTEGER).changes,
      0,
    ),
  };
}

async function promote(sent: EventOperations['promote'][0], cloud: Cloud, caller: Caller): Promise<EventOperations['promote'][1]> {
  const { guest: before, content } = ownGuest(cloud, caller, sent.eventToken, sent.id);
  const moved = cloud.db.transaction(() => {
    const full = isFull(cloud, sent.eventToken, content);
    if (full && !sent.over && before.status !== 'registered') throw new Refusal(409, 'The event is full.', { full: true });
    return before.status === 'registered' ? before : setStatus(cloud, before, 'registered');
  })();
  const confirmed = moved.confirmed === 1 || (!sent.quiet && (await tell(cloud, content, moved)));
  const over = content.capacity > 0 && takenSeats(cloud, sent.eventToken) > content.capacity;
  return { registration: asRegistration(guestBy(cloud, sent.eventToken, 'id', sent.id) ?? moved), confirmed, over };
}

async function addWaiting(
  sent: EventOperations['waitlistAdd'][0],
  cloud: Cloud,
  caller: Caller,
): Promise<EventOperations['waitlistAdd'][1]> {
  const content = contentOf(ownPage(cloud, caller, sent.eventToken));
  const { guest, isNew } = signUp(cloud, sent.eventToken, content, { ...sent.guest, answers: {}, ref: '' }, true);
  if (guest.status === 'registered') throw new Refusal(409, `${guest.name || guest.email} is registered already.`, { registered: true });
  const mailed = sent.notify && isNew && (await tell(cloud, content, guest));
  return { registration: asRegistration(guest), already: !isNew, position: positionOf(cloud, guest), mailed };
}

const id = z.string().max(100);

export const registrationEndpoints: Endpoint[] = [
  forGuests(
    'register',
    {
      eventToken: token,
      name: cutTo(140),
      email: mailAddress,
      company: cutTo(140),
      answers: z.record(z.string(), z.string()).default({}),
      ref,
    },
    register,
  ),
  forGuests('cancel', { eventToken: token, id, key: z.string() }, cancel),
  forHosts('regsPull', { pages: z.record(token, z.object({ since: z.number(), held: z.number().min(0) })) }, pull),
  forHosts('regsAck', { ids: z.array(id).max(5000), deletedAt: z.record(z.string(), z.number()).optional() }, forget),
  forHosts(
    'unregister',
    { eventToken: token, id, quiet: z.boolean().optional(), changedAt: z.number().optional() },
    async (sent, cloud, caller) => {
      const { guest, content } = ownGuest(cloud, caller, sent.eventToken, sent.id);
      if (guest.status === 'unregistered' || guest.at > (sent.changedAt ?? Infinity)) return { registration: asRegistration(guest) };
      const left = setStatus(cloud, guest, 'unregistered');
      if (!sent.quiet) await mailCancelled(cloud, content, left);
      return { registration: asRegistration(left) };
    },
  ),
  forHosts('promote', { eventToken: token, id, over: z.boolean(), quiet: z.boolean().optional() }, promote),
  forHosts(
    'waitlistAdd',
    { eventToken: token, guest: z.object({ name: cutTo(140), email: mailAddress, company: cutTo(140) }), notify: z.boolean() },
    addWaiting,
  ),
];
