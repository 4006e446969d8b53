import { z } from 'zod';
import type { AiPersona } from '#ai/models/shared/prompt-library.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { _noteToneInfo } from '#book/notes/shared/tone.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _depthRating, _powerRating, _ratingFromMetrics, tallyOf } from '../shared/ratings.ts';
import { companyDealRatings, companyRelationship, type AccountStanding, type PersonStanding } from '../shared/relationship-routes.ts';
import { addUp, communicationWith, metricsOf, type Communication } from './communication.ts';

const day = 86_400_000;
/** So long without an answer, after mails that asked for one, means that nobody is going to write. */
const patience = 45 * day;

export const levels = { A: 'High', B: 'High', C: 'Medium', D: 'Low', F: '', '—': '' } as const;

/** How the newest note about a person sounds that has any tone. */
export function toneOf(notes: readonly Note[]): string {
  const newest = notes.toSorted((a, b) => String(b.date ?? b.createdAt).localeCompare(String(a.date ?? a.createdAt)));
  return newest.map((note) => _noteToneInfo(note).label).find((label) => label !== 'Neutral') ?? '';
}

function evidenceOf({ outbound, inbound, meetings, activities }: Communication): string {
  return tallyOf(meetings, inbound, activities - meetings) || (outbound ? `${outbound} sent, no answer` : '');
}

interface Known {
  communication: Communication;
  notes: readonly Note[];
  persona: AiPersona | undefined;
  now: number;
}

function personStanding(contact: Contact, { communication, notes, persona, now }: Known): PersonStanding {
  const title = contact.jobTitle || contact.title || '';
  const power = _powerRating(title, persona);
  const rating = _ratingFromMetrics(metricsOf(communication, now));
  const engaged = communication.inbound + communication.activities > 0;
  return {
    id: contact.id,
    name: displayName('contact', contact),
    title,
    power: title ? power.letter : '—',
    powerLabel: power.label,
    engaged,
    evidence: evidenceOf(communication),
    engagement: engaged ? levels[rating.letter] : '',
    lastAt: communication.lastAt ? new Date(communication.lastAt).toISOString() : '',
    toneLabel: toneOf(notes),
  };
}

function isGhosted({ lastAt, lastAnswerAt }: Communication, now: number): boolean {
  return lastAnswerAt > 0 && lastAt > lastAnswerAt && now - lastAnswerAt > patience;
}

async function standingOf({ store, loadConfig, now: time }: App, companyId: string): Promise<AccountStanding> {
  const people = await store.find('contact', { companyId });
  const [communication, notes] = await Promise.all([communicationWith(store, companyId, people), store.find('note', { companyId })]);
  const notesOf = Map.groupBy(notes, ({ contactId, entityId }) => contactId || entityId);
  const { aiPersona: persona } = loadConfig();
  const now = time();
  const known = (id: string): Known => ({ communication: communication.get(id) ?? addUp([]), notes: notesOf.get(id) ?? [], persona, now });
  const perContact = people.map((contact) => personStanding(contact, known(contact.id)));
  const all = addUp(communication.values());
  const engaged = new Set(perContact.filter((person) => person.engaged).map(({ id }) => id));
  const deciding = engaged.size ? people.filter(({ id }) => engaged.has(id)) : people;
  const power = deciding.map((person) => _powerRating(person.jobTitle || person.title, persona)).toSorted((a, b) => b.score - a.score)[0];
  const { letter: rating, reason } = _ratingFromMetrics(metricsOf(all, now));
  return {
    ok: true,
    rating,
    reason,
    ghosted: isGhosted(all, now),
    metrics: { engagedCount: engaged.size, contactCount: people.length },
    power: power ? { letter: power.letter, label: power.label } : { letter: '—', label: 'No contacts on account' },
    depth: _depthRating(engaged.size, people.length),
    perContact,
  };
}

const account = { companyId: z.string().min(1), name: z.string().optional() };

export const answerStanding: Answered[] = [
  answer(companyRelationship, account, ({ companyId }, app) => standingOf(app, companyId)),
  answer(companyDealRatings, account, async ({ companyId }, { store }) => {
    const deals = await store.find('opportunity', { companyId });
    const rated = deals.filter(({ dealGrade }) => dealGrade);
    return {
      ok: true,
      deals: rated.map((deal) => ({
        id: deal.id,
        name: displayName('opportunity', deal),
        grade: String(deal.dealGrade),
        score: Number(deal.dealScore) || 0,
      })),
    };
  }),
];
