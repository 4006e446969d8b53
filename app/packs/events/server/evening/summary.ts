/** The short mail of each morning: how the event's page does, and who brought whom. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import { heirs } from '#book/records/server/door.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { systemMark, toCsv } from '#book/records/shared/sheet-files.ts';
import type { MailFile } from '#outreach/tracking/shared/hosted.ts';
import { genuineOpens } from '#outreach/tracking/shared/scanner-clicks.ts';
import { daysOf } from '#day/calendar/shared/event-clock.ts';
import { isCalledOff, registrationState, type EventRecord } from '../../shared/event.ts';
import { applyCredit, creditFor } from '../../shared/evening/link-credit.ts';
import { details, dtl, frame, paragraph } from '../../shared/evening/recap-look.ts';
import { eventSummary, sendSummaryNow } from '../../shared/evening/routes.ts';
import { summaryTo } from '../../shared/new-event.ts';
import { roomOf } from '../../shared/room.ts';
import { eventRecords, type FoundEvent } from '../door.ts';
import { isOwnEvent } from '../records.ts';
import { _evWhenWords } from '../mail-body.ts';
import { clicksOf, hasGone } from '../mail-log.ts';
import { _evBrandFor, eventTeam } from '../page-payload.ts';
import { _evYourLink, mailAll } from './own-mail.ts';

interface Reader {
  id: string;
  name: string;
  email: string;
}
interface Summary {
  subject: string;
  html: string;
  text: string;
  file?: MailFile;
}

function nameOfPid({ store }: App, id: string): Reader | undefined {
  const [type, record] =
    (['contact', 'partner'] as const).map((one) => [one, store.get(tableName(one), id)] as const).find(([, found]) => found) ?? [];
  if (!type || !record) return undefined;
  const name = [text(record['firstName']), text(record['lastName'])].filter(Boolean).join(' ');
  const email = firstText(record, 'email', 'contactEmail').toLowerCase();
  return { id, name: name || firstText(record, 'name', 'companyName'), email };
}
const readersOf = (app: App, event: EventRecord): Reader[] =>
  (event.summaryTo ?? []).flatMap((id) => nameOfPid(app, id) ?? []).filter(({ email }) => email);

async function buildSummary(app: App, event: EventRecord): Promise<Summary> {
  const { store } = app;
  const config = app.loadConfig();
  const { views = 0, viewsYday = 0, viewsByRef = {} } = roomOf(config.eventRooms ?? [], event) ?? {};
  const leads = await store.find('lead', { eventId: event.id });
  const roster = leads.filter(({ status }) => registrationState(status) === 'registered');
  const waiting = leads.filter(({ status }) => registrationState(status) === 'waitlist').length;
  const invites = event.inviteSeqId ? (await store.find('email_send', { sequenceId: event.inviteSeqId })).filter(hasGone) : [];
  const tracks = invites.map(({ trackId = '' }) => store.get('email_track', trackId));

  const team = await eventTeam(app, event);
  // Links that went out before somebody was merged are theirs all the same.
  const seen = Object.entries(viewsByRef).map(([ref, count]) => ({ pid: app.use(heirs)(ref), count }));
  const drove = team.map(({ id: pid, name }) => ({
    pid,
    name,
    v: seen.reduce((sum, one) => sum + (one.pid === pid ? one.count : 0), 0),
    n: roster.filter(({ ref }) => ref === pid).length,
  }));
  const own = config.userEmail?.toLowerCase();
  const ownerPid = team.find(({ email }) => email && email === own)?.id ?? '';
  const credit = applyCredit({
    drove,
    dV: views - drove.reduce((sum, { v }) => sum + v, 0),
    dN: roster.length - drove.reduce((sum, { n }) => sum + n, 0),
    pid: creditFor({ rec: event, ownerPid, sentInvites: invites.length > 0 }),
  });

  const title = firstText(event, 'name', 'title') || 'The event';
  const facts: [string, string][] = [
    ['When', _evWhenWords(event)],
    ['Page views', `${views}${viewsYday ? ` · ${viewsYday} yesterday` : ''}`],
    ['Registered', `${roster.length}${waiting ? ` · ${waiting} waiting` : ''}`],
    [
      'Invites',
      invites.length
        ? `${invites.length} sent · ${tracks.filter((one) => genuineOpens(one) > 0).length} opened · ${tracks.filter((one) => clicksOf(one) > 0).length} clicked`
        : '',
    ],
  ];
  const brought = (v: number, n: number): string => `${counted(n, 'registration')} · ${counted(v, 'view')}`;
  const rows = credit.drove.map(({ name, v, n, credited }) => [name + (credited ? ' *' : ''), brought(v, n)] as const);
  if (credit.dV || credit.dN) rows.push(['No personal link', brought(credit.dV, credit.dN)]);
  const url = firstText(event, 'eventUrl');
  const content = [
    details(
      '',
      facts.map((fact) => dtl(...fact)),
    ),
    details(
      'Who brought whom',
      rows.map((row) => dtl(...row)),
    ),
    credit.note && paragraph(`* ${credit.note}`),
    url && details('', [dtl('Your own link', url, url)]),
  ];
  const { accent } = await _evBrandFor(app, event);
  const sheet = roster.map((lead) => [displayName('lead', lead), lead.email, lead.company, _cfDayOf(lead.registeredAt ?? '')]);
  return {
    subject: `${title}: ${roster.length} registered`,
    html: frame({ accent, eyebrow: 'Daily summary', title, content: content.filter(Boolean).join('') }),
    text: [title, ...[...facts, ...rows].filter(([, value]) => value).map((row) => row.join(': ')), credit.note && `* ${credit.note}`, url]
      .filter(Boolean)
      .join('\n'),
    ...(sheet.length && {
      file: {
        name: 'registered.csv',
        mime: 'text/csv' as const,
        text: toCsv({ name: 'Registered', headings: ['Name', 'Email', 'Company', 'Registered'], rows: sheet }, systemMark()),
      },
    }),
  };
}

export interface SummarySent {
  sent: number;
  failed: string[];
  held: string[];
  /** The attachment's name. */
  file: string;
  fileSkipped: boolean;
}

/** The one of a `morning` is tried again until the relay answers for every reader. */
export async function _evSummarySend(app: App, { rec, type }: FoundEvent, why: string, morning = ''): Promise<SummarySent> {
  const { subject, html, text: words, file } = await buildSummary(app, rec);
  const mails = readersOf(app, rec).map(({ id, email: to }) => ({
    purpose: 'outreach' as const,
    ...(morning && { id: `evs-${morning}-${id}-${rec.id}`.replace(/[^\w-]/g, '').slice(0, 80) }),
    to,
    subject,
    file,
    ..._evYourLink(html, words, text(rec.eventUrl), id),
  }));
  const { sent, failed, held, fileSkipped, isLost } = await mailAll(app, rec, mails);
  const now = new Date(app.now());
  const stamp = {
    ...(!(morning && isLost) && { summaryLastDay: localDay(now) }),
    summaryLastAt: now.toISOString(),
    summaryLastSent: sent.length,
  };
  await app.store.patch(type, rec.id, stamp as object).catch(() => undefined);
  const withFile = fileSkipped ? ' (attendee list NOT attached: the eventRooms relay needs the files update)' : ` with ${file?.name}`;
  app.log(
    `[events] daily summary ${why} for ${rec.id}: ${sent.length} sent${failed.length ? `, ${failed.length} failed` : ''}${held.length ? `, ${held.length} held` : ''}${file ? withFile : ''}`,
  );
  return { sent: sent.length, failed, held, file: file?.name ?? '', fileSkipped };
}

const morningHour = 7;
const dayAfter = (now: Date, days: number): string => localDay(new Date(now.getFullYear(), now.getMonth(), now.getDate() + days));
/** The day of the next morning: of the one that has passed, nobody who is ticked now is told. */
const nextMorning = (now: Date): string => dayAfter(now, Number(now.getHours() >= morningHour));

/** Once each morning until the event is over. */
export async function summarySweep(app: App): Promise<void> {
  const now = new Date(app.now());
  // Behind the App Lock the relay doesn't know this install.
  if (now.getHours() < morningHour || app.config.isLocked()) return;
  const today = localDay(now);
  // Whoever flies west over the date line was told of tomorrow already.
  const told = [today, dayAfter(now, 1)];
  for (const type of app.use(eventRecords).types()) {
    for (const rec of (await app.store.find(type)) as EventRecord[]) {
      const { summaryFrom = '', summaryLastDay = '' } = rec;
      const isDue = rec.summaryTo?.length && !isCalledOff(rec) && !told.includes(summaryLastDay) && summaryFrom <= today;
      const { last = '' } = (isDue && daysOf(rec)) || {};
      if (last >= today && isOwnEvent(app, rec)) await _evSummarySend(app, { rec, type }, 'this morning', today);
    }
  }
}

const gone = 'That event is not on file any more.';
const recordId = z.string();

export const answerSummary: Answered[] = [
  answer(summaryTo, { recordId, personId: z.string(), on: z.boolean() }, async ({ recordId: id, personId, on }, app) => {
    const event = app.use(eventRecords).byId(id);
    if (!event) return refuse(404, gone);
    if (on && !nameOfPid(app, personId)?.email) return refuse(400, 'This person has no email address.');
    const others = (event.rec.summaryTo ?? []).filter((one) => one !== personId);
    const isFirst = on && !event.rec.summaryTo?.length;
    const fields = { summaryTo: on ? [...others, personId] : others, ...(isFirst && { summaryFrom: nextMorning(new Date(app.now())) }) };
    await app.store.patch(event.type, id, fields as object);
    return { ok: true };
  }),
  answer(eventSummary, { recordId }, async (sent, app) => {
    const event = app.use(eventRecords).byId(sent.recordId)?.rec;
    if (!event) return refuse(404, gone);
    const { subject, html } = await buildSummary(app, event);
    const to = readersOf(app, event).map(({ name, email }) => ({ name, email }));
    return { ok: true, to, lastDay: event.summaryLastDay ?? '', subject, html };
  }),
  answer(sendSummaryNow, { recordId }, async (sent, app) => {
    const event = app.use(eventRecords).byId(sent.recordId);
    if (!event) return refuse(404, gone);
    if (!readersOf(app, event.rec).length) return refuse(409, 'No one is ticked yet.');
    const { sent: reached, failed, held } = await _evSummarySend(app, event, 'on demand');
    return { ok: true, sent: reached, failed, held };
  }),
];
