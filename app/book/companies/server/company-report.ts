import { z } from 'zod';
import { assistant } from '#ai/models/server/door.ts';
import { unannounced, unfenced } from '#ai/models/shared/own-words.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { people } from '#book/contacts/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { dealRating } from '#book/deals/shared/rating-routes.ts';
import { dealLines, inShort } from '#book/deals/shared/report-lines.ts';
import { companyReport, type ReportLength } from '#book/record-page/shared/report-routes.ts';
import { wall } from '#mail/filing/server/door.ts';
import { findMail, mailReading } from '#mail/mailbox/server/door.ts';
import { type HistoryMail, mailTexts, recordMail } from '#mail/mailbox/shared/record-mail.ts';
import { _isAiNote } from '#book/notes/shared/ai-note.ts';
import { itemTexts } from '#book/notes/shared/evaluation.ts';
import { mentionsOf, type Note, textOf } from '#book/notes/shared/note.ts';
import { _noteTs, _sortNotesDesc, _zvNoteIsTx } from '#book/notes/shared/row.ts';
import { _isMeetingNote, _ntPrefix } from '#book/notes/shared/summary-rules.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import type { Company } from '../shared/company.ts';
import { COMPANY_CORE_FIELDS } from '../shared/core-fields.ts';
import { type Account, accountWith } from './account.ts';

const most = { contacts: 60, opps: 40, notes: 50, emails: 40 };
const longest = 600;

const lengths: { readonly [Length in ReportLength]: string } = {
  full: 'Write a full report with these headings, leaving out any that the material says nothing about: Summary, People, Deals, What was said lately, Competitors, Risks, Next steps.',
  condensed:
    'Write at most 150 words: where the account stands in two sentences, what matters most as a short list, and up to three next steps.',
};

function task(name: string, mode: ReportLength): string {
  return `Report on the account ${name} to the person who sells to it. ${lengths[mode]}
Use only what the context says; name people and give days and amounts. Where a deal names competitors, answer each of them by name.
Answer in plain HTML made of h3, p, ul, li and strong, and nothing else.`;
}

function personLine(person: Contact): string {
  const away = _doNotContact(person) && 'has left or wants no mail';
  return [`- ${displayName('contact', person)}`, person.jobTitle || person.title, person.email, away].filter(Boolean).join(', ');
}

async function ratedLines({ api }: App, deal: Opportunity): Promise<string> {
  const rating = await api(dealRating, { oppId: deal.id });
  return dealLines(deal, rating.ok ? { ...rating, letter: rating.grade } : undefined);
}

const dayOf = (note: Note): string => localDay(new Date(_noteTs(note)));

const noteLine = (note: Note): string => `- [${dayOf(note)}] ${_ntPrefix(note)}${inShort(textOf(note), longest)}`;

function attendeesOf({ store }: App, note: Note): string[] {
  const nameOf = (id = ''): string => displayName('contact', store.get('contact', id) ?? {});
  const tagged = mentionsOf(note)
    // A note may also name a deal or another account.
    .filter(({ type = 'contact' }) => type === 'contact' || type === 'lead')
    .map((mention) => firstText(mention, 'name', 'label') || nameOf(mention.id))
    .filter(Boolean);
  const own = !tagged.length && note.entityType === 'contact' ? nameOf(note.entityId) : '';
  const speakers = (note.speakers ?? []).map((one) => (typeof one === 'string' ? one : (one.name ?? '')));
  return [...new Set([...tagged, own, ...speakers])].filter(Boolean);
}

function meetingLines(app: App, note: Note): string {
  const kind = _zvNoteIsTx(note) ? 'Transcript' : (note.noteType || 'meeting').replace(/^./, (first) => first.toUpperCase());
  const labelled = (label: string, value: unknown): string => inShort(value, 300) && `${label}: ${inShort(value, 300)}`;
  return [
    `- ${kind} (${dayOf(note)}) — attendees: ${attendeesOf(app, note).join(', ') || 'not tagged'}`,
    inShort(textOf(note), longest),
    labelled('AI assessment', note.aiEvaluation),
    labelled('Highlights', itemTexts(note.aiHighlights)),
    labelled('Next steps noted', itemTexts(note.aiNextSteps)),
  ]
    .filter(Boolean)
    .join('\n    ');
}

const entities: Record<string, string> = { nbsp: ' ', amp: '&', lt: '<', gt: '>' };

/** A mail's body as plain text on one line. */
function _emailText(mail: { body?: string; text?: string; bodyText?: string; segments?: { text?: string }[] }): string {
  const whole = mail.segments?.length ? mail.segments.map(({ text }) => text).join('\n') : firstText(mail, 'body', 'text', 'bodyText');
  return whole
    .replace(/<style\b[^]*?<\/style>|<[^<>]*>/gi, ' ')
    .replace(/&(nbsp|amp|lt|gt);/gi, (_, name: string) => entities[name.toLowerCase()]!)
    .replace(/\s+/g, ' ')
    .trim();
}

function mailLine(
  { id, sentAt, direction, contactName, contactEmail, subject, snippet }: HistoryMail,
  texts: { [id: string]: string },
): string {
  const who = `${direction === 'inbound' ? 'from' : 'to'} ${contactName || contactEmail || 'them'}`;
  return `- [${_cfDayOf(sentAt)}] ${who}: ${subject} — ${inShort(_emailText({ text: texts[id] || snippet }), longest)}`;
}

/** The latest mails that people wrote to one another. A friend on file may also write to the user's private mailbox, which is no work. */
async function mailLines({ api, store, use }: App, { type, id: accountId }: Account): Promise<string[]> {
  const found = await api(recordMail, { type, id: accountId });
  const isOfWork = use(wall)._sideOf(accountId) === 'life' ? () => true : await use(wall).mailOf('work');
  const isReadable = ({ id, dir = 'in', isPrivate }: HistoryMail): boolean =>
    !isPrivate || isOfWork(findMail(store, id)?.mail ?? { id }, dir);
  const mails = 'emails' in found ? found.emails.filter((mail) => !mail.mailClass && isReadable(mail)).slice(0, most.emails) : [];
  const read = mails.length ? await api(mailTexts, { ids: mails.map(({ id }) => id).join() }) : { texts: {} };
  return mails.map((mail) => mailLine(mail, 'texts' in read ? read.texts : {}));
}

interface Material {
  contacts: string[];
  opps: string[];
  meetings: string[];
  notes: string[];
  emails: string[];
}

async function materialOf(app: App, account: Account): Promise<Material> {
  const { api, store, use } = app;
  const { type, id } = account;
  const [members, linked, notes, emails] = await Promise.all([
    use(people).of({ companyId: id }),
    api(recordDeals, { type, id }),
    store.findAny('note', { companyId: [id], entityId: [id] }),
    mailLines(app, account),
  ]);
  const deals = linked.ok ? linked.links.map(({ record }) => record as Opportunity) : [];
  // What an AI proposed is not on file until the user says so.
  const contacts = members.map(({ record }) => record).filter((one) => !isUnderReview(one));
  const opps = deals.filter((one) => !isUnderReview(one)).toSorted((a, b) => (b.createdAt ?? '').localeCompare(a.createdAt ?? ''));
  const written = _sortNotesDesc(notes.filter((note) => !_isAiNote(note) && !note.system && textOf(note).trim())).slice(0, most.notes);
  const { meetings = [], others = [] } = Object.groupBy(written, (note) => (_isMeetingNote(note) ? 'meetings' : 'others'));
  return {
    contacts: contacts.slice(0, most.contacts).map(personLine),
    opps: await Promise.all(opps.slice(0, most.opps).map((deal) => ratedLines(app, deal))),
    meetings: meetings.map((note) => meetingLines(app, note)),
    notes: others.map(noteLine),
    emails,
  };
}

function factLines(company: Company): string[] {
  return COMPANY_CORE_FIELDS.flatMap(({ key, label, or = [] }) => {
    const value = firstText(company, key, ...or);
    return value ? [`${label}: ${inShort(value, longest)}`] : [];
  });
}

const sent = { companyId: z.string(), name: z.string(), mode: z.enum(['full', 'condensed']), force: z.boolean().optional() };

/** Everything on file about an account, told by the AI in one piece. Each call is a run of it: what was told before is kept by the page. */
export const answerCompanyReport: Answered = answer(companyReport, sent, async ({ companyId, name, mode }, app) => {
  const account = accountWith(app.store, companyId);
  if (!account) return refuse(404, 'This company is not on file any more.');
  const { contacts, opps, meetings, notes, emails } = await materialOf(app, account);
  const sections = [
    ['The account', factLines(account.record)],
    ['People', contacts],
    ['Deals', opps],
    ['Meetings, the newest first', meetings],
    ['Notes, the newest first', notes],
    ['Mail, the newest first', emails],
  ] as const;
  // Without it a model takes what is due for past or far away.
  const today = `Today is ${localDay(new Date(app.now()))}.`;
  const context = [today, ...sections.flatMap(([title, lines]) => (lines.length ? `## ${title}\n${lines.join('\n')}` : []))].join('\n\n');
  const said = await app.use(assistant).answer({
    task: 'analyze',
    kind: 'brief',
    entityType: account.type,
    entityId: account.id,
    text: task(name || account.name, mode),
    history: [],
    context,
    maxTokens: 4000,
  });
  if (!said.ok) return { ok: false, error: said.error };
  const text = unfenced(unannounced(said.text));
  const counts = { contacts: contacts.length, opps: opps.length, notes: meetings.length + notes.length, emails: emails.length };
  return { ok: true, html: app.use(mailReading)._sanitizeEmailHtml(text), counts, generatedAt: new Date(app.now()).toISOString() };
});
