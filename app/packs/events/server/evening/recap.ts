/** Tells after an event who came, what the hosts thought of them, and what it cost. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { _emailHeaderAddrs, withoutAddress } from '#core/shared/header-addresses.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { sumsInWords, sumsOf, type Sums } from '#book/documents/shared/receipt.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { placeOf } from '../../shared/event.ts';
import { summarize, type FeedbackSummary } from '../../shared/evening/feedback.ts';
import {
  _evAttendanceStats,
  _evHostsFromRoster,
  missedIt,
  onRoster,
  ratingColors,
  rlOf,
  ZV_RATE_LABEL,
  type AttendanceStats,
} from '../../shared/evening/ratings.ts';
import { details, dtl, frame, headline, paragraph, peopleText, type RecapPerson, sectionH } from '../../shared/evening/recap-look.ts';
import { eventRecap, logRecap, sendRecap } from '../../shared/evening/routes.ts';
import { eventRecords, type FoundEvent } from '../door.ts';
import { _evWhenWords } from '../mail-body.ts';
import { _evBrandFor } from '../page-payload.ts';
import { _ciUpsertNote } from './checkin.ts';
import { mailAll } from './own-mail.ts';

/** Two receipts of one document count once; two of the same sum may well be a bill that was split. */
export function oncePerDocument(rows: readonly AnyRecord[]): AnyRecord[] {
  const byDocument = new Map<string, AnyRecord>();
  const isImage = ({ id }: AnyRecord): boolean => id.startsWith('rcp_img_');
  for (const row of rows) {
    const [docId, known] = [text(row['docId']), byDocument.get(text(row['docId']))];
    if (docId && (!known || (isImage(row) && !isImage(known)))) byDocument.set(docId, row);
  }
  return [...rows.filter((row) => !text(row['docId'])), ...byDocument.values()];
}

const filedOn = ({ store }: App, eventId: string): Promise<AnyRecord[]> => store.find(tableName('mail_receipt'), { entityId: eventId });
/** What the event cost, by all its receipts. */
export const sumsFiledOn = async (app: App, eventId: string): Promise<Sums> => sumsOf(await filedOn(app, eventId));

export async function costsOf(app: App, eventId: string): Promise<{ sums: Sums; items: { what: string; amount: string }[] }> {
  const rows = oncePerDocument((await filedOn(app, eventId)).filter((row) => row['status'] !== 'dismissed'));
  const items = rows.map((row) => ({ what: firstText(row, 'payee', 'notes') || 'Receipt', amount: sumsInWords(sumsOf([row])) }));
  return { items, sums: sumsOf(rows) };
}

export async function feedbackOf({ store }: App, eventId: string, attended: number): Promise<FeedbackSummary | null> {
  const rows = await store.find('event_feedback', { eventId });
  return rows.length
    ? summarize(
        rows.map(({ changedAt, ...row }) => ({ ...row, updatedAt: changedAt })),
        attended,
      )
    : null;
}

export function _pOf(lead: Lead, ownRatings: ReadonlyMap<string, number>): RecapPerson {
  return {
    name: displayName('lead', lead) || lead.email || 'Unknown',
    company: lead.company ?? '',
    email: lead.email ?? '',
    walkIn: lead.walkIn === true,
    ratings: rlOf(lead).map(({ rating, by }) => ({
      label: ZV_RATE_LABEL[rating] ?? '?',
      color: ratingColors[rating] ?? '#8593ab',
      by: by || 'a host',
    })),
    notes: (lead.eventNoteList ?? []).map((note) => note.text).slice(0, 6),
    feedback: ownRatings.get(lead.email?.toLowerCase() ?? '') ?? 0,
  };
}

interface Recap {
  subject: string;
  html: string;
  text: string;
  stats: AttendanceStats;
}

export function feedbackDetails({ questions, comments }: FeedbackSummary): string {
  return (
    details(
      'Questions they did not get to ask',
      questions.map((one) => dtl(one.who, one.text)),
    ) +
    details(
      'What they would change',
      comments.map((one) => dtl(one.who, one.text)),
    )
  );
}

export async function buildRecap(app: App, { rec }: FoundEvent, withCosts: boolean, message = ''): Promise<Recap> {
  const leads = (await app.store.find('lead', { eventId: rec.id })).filter(onRoster);
  const stats = _evAttendanceStats(leads);
  const feedback = await feedbackOf(app, rec.id, stats.attended);
  const costs = withCosts ? await costsOf(app, rec.id) : null;
  const answers = await app.store.find('event_feedback', { eventId: rec.id });
  // A guest at the door may have left no address.
  const own = new Map(answers.flatMap(({ email, rating }) => (email ? [[email, rating]] : [])));
  const people = (given: readonly Lead[]): RecapPerson[] => given.map((lead) => _pOf(lead, own));
  const came = leads.filter(({ attended }) => attended === true);
  const groups: [string, RecapPerson[]][] = [
    ['Came', people(came)],
    ['Did not come', people(leads.filter(missedIt))],
    ['Not marked', people(leads.filter((lead) => !came.includes(lead) && !missedIt(lead)))],
  ];
  const { hosts } = _evHostsFromRoster(app.loadConfig(), leads);
  const [title, words] = [firstText(rec, 'name', 'title') || 'The event', headline({ stats, feedback, costs })];
  const score = stats.score === null ? '' : `${stats.score} of 100 (${stats.grade})`;
  const names = hosts.map(({ name }) => name).join(', ');
  const content = [
    message && paragraph(message),
    paragraph(words),
    details('', [dtl('When', _evWhenWords(rec)), dtl('Where', placeOf(rec)), dtl('Hosts', names), dtl('Score', score)]),
    costs?.items.length &&
      details('Costs', [...costs.items.map(({ what, amount }) => dtl(what, amount)), dtl('Total', sumsInWords(costs.sums))]),
    feedback && feedbackDetails(feedback),
    ...groups.map(([label, list]) => sectionH(label, list)),
  ];
  const { accent } = await _evBrandFor(app, rec);
  return {
    subject: `Recap: ${title}`,
    html: frame({ accent, eyebrow: 'Event recap', title, content: content.filter(Boolean).join('') }),
    text: [message, words, `Hosts: ${names}`, groups.map(([label, list]) => peopleText(label, list)).join('')]
      .filter(Boolean)
      .join('\n\n')
      .trim(),
    stats,
  };
}

/** The line may be a mail's own, with names before their addresses; what names no address is told, and not passed over. */
function recipientsIn(typed: string): { to: string[]; wrong: string[] } {
  const line = typed.replace(/\n+/g, ', ').replace(/(@[^\s,;<>]+)\s+(?=[^\s,;<>]+@)/g, '$1, ');
  const to = [...new Set(_emailHeaderAddrs(line).map(({ email }) => email))];
  const broken = line.split(/[,;]/).filter((part) => /[^\s@<]@[^\s@>]/.test(part) && !_emailHeaderAddrs(part).length);
  return { to, wrong: [...withoutAddress(line), ...broken.map((part) => part.trim())] };
}

const gone = 'That event is not on file any more.';
const recordId = z.string();

export const answerRecap: Answered[] = [
  answer(eventRecap, { recordId, includeCosts: z.string().optional() }, async (sent, app) => {
    const event = app.use(eventRecords).byId(sent.recordId);
    if (!event) return refuse(404, gone);
    const { html, stats } = await buildRecap(app, event, sent.includeCosts === '1');
    return { ok: true, html, stats };
  }),
  answer(logRecap, { recordId, includeCosts: z.boolean() }, async (sent, app) => {
    const event = app.use(eventRecords).byId(sent.recordId);
    if (!event) return refuse(404, gone);
    const { subject, text: words } = await buildRecap(app, event, sent.includeCosts);
    const key = `Note-evrecap-${event.rec.id.replace(/[^\w-]/g, '')}`;
    const result = await _ciUpsertNote(app, event.type, event.rec.id, key, `${subject}\n\n${words}`, '', 'event_recap');
    return result ? { ok: true, result } : refuse(500, 'The recap could not be written to the notes.');
  }),
  answer(sendRecap, { recordId, to: z.string(), message: z.string().max(10_000), includeCosts: z.boolean() }, async (sent, app) => {
    const event = app.use(eventRecords).byId(sent.recordId);
    if (!event) return refuse(404, gone);
    const { to, wrong } = recipientsIn(sent.to);
    if (!to.length) return refuse(400, 'Add at least one email address.');
    if (to.length > 50) return refuse(400, 'A recap goes to at most 50 people at once.');
    const { subject, html, text: words } = await buildRecap(app, event, sent.includeCosts, sent.message);
    const { sent: reached, failed } = await mailAll(
      app,
      event.rec,
      to.map((one) => ({ purpose: 'personal', to: one, subject, html, text: words })),
    );
    return { ok: true, sent: reached.length, failed: [...wrong.map((one) => `${one}: not an email address`), ...failed] };
  }),
];
