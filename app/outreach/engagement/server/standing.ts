import { z } from 'zod';
import type { AiPersona } from '#ai/models/shared/prompt-library.ts';
import { deals } from '#book/deals/server/door.ts';
import { isLost, isOpen } from '#book/deals/shared/stages.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { counted } from '#core/shared/counted.ts';
import { unaccented } from '#core/shared/searched.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { noteWhen } from '#book/notes/shared/note-when.ts';
import { taggedPeople, textOf, type Note } from '#book/notes/shared/note.ts';
import { _noteToneInfo } from '#book/notes/shared/tone.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { _contactNoteEngagement, _followupExpectation, firstNameInNotes, type NoteEngagement } from '../shared/note-engagement.ts';
import { _depthRating, _effPower, _powerRating, _ratingFromMetrics, tallyOf } from '../shared/ratings.ts';
import {
  companyDealRatings,
  companyRelationship,
  type AccountStanding,
  type DealRating,
  type PersonStanding,
} from '../shared/relationship-routes.ts';
import { addUp, communicationWith, metricsOf, type Communication } from './communication.ts';

const day = 86_400_000;
/** So long without an answer, after mails that asked for one, means that nobody is going to write. */
const patience = 45 * day;
/** An answer may come some days after the day that was agreed on. */
const grace = 7 * day;

export const levels = { A: 'High', B: 'High', C: 'Medium', D: 'Low', F: '', '—': '' } as const;

/** How the newest note about a person sounds that has any tone. What the app itself notes down says nothing of them. */
export function toneOf(notes: readonly Note[]): string {
  const newest = notes.filter(({ system }) => !system).toSorted((a, b) => noteWhen(b).localeCompare(noteWhen(a)));
  return newest.map((note) => _noteToneInfo(note).label).find((label) => label !== 'Neutral') ?? '';
}

function evidenceOf({ outbound, inbound, meetings, activities }: Communication, { mentions }: NoteEngagement): string {
  const told = mentions ? `named in ${counted(mentions, 'note')}` : '';
  return tallyOf(meetings, inbound, activities - meetings) || told || (outbound ? `${outbound} sent, no answer` : '');
}

interface Known {
  communication: Communication;
  notes: readonly Note[];
  /** What the account's notes say of them. */
  noted: NoteEngagement;
  persona: AiPersona | undefined;
  now: number;
}

function personStanding(contact: Contact, { communication, notes, noted, persona, now }: Known): PersonStanding {
  const title = contact.jobTitle || contact.title || '';
  const power = _powerRating(title, persona);
  const rating = _ratingFromMetrics(metricsOf(communication, now));
  const engaged = communication.inbound + communication.activities + noted.mentions > 0;
  const lastAt = Math.max(communication.lastAt, Date.parse(noted.lastDate) || 0);
  return {
    id: contact.id,
    name: displayName('contact', contact),
    title,
    power: title ? power.letter : '—',
    powerLabel: power.label,
    effPower: title ? _effPower(power.score, rating.letter).letter : '—',
    engaged,
    evidence: evidenceOf(communication, noted),
    engagement: engaged ? levels[rating.letter] : '',
    lastAt: lastAt ? new Date(lastAt).toISOString() : '',
    toneLabel: toneOf(notes),
  };
}

/** Not while the user's notes say that the two are to be in touch again later. */
function isGhosted({ lastAt, lastAnswerAt }: Communication, notes: readonly Note[], now: number): boolean {
  const quiet = lastAnswerAt > 0 && lastAt > lastAnswerAt && now - lastAnswerAt > patience;
  return quiet && now > (_followupExpectation(notes, null, now)?.expectedTs ?? 0) + grace;
}

const wordsOf = (text: string): Set<string> => new Set(unaccented(text).match(/[\p{L}\p{N}]+/gu));

/** What an account's notes say of each of its people; only the notes that hold somebody's first name are searched for the person. */
async function engagementInNotes(notes: readonly Note[], people: readonly Contact[], now: number): Promise<Map<string, NoteEngagement>> {
  const holding = new Map<string, Note[]>();
  await eachInSteps(notes, (note) => {
    const keys = [...wordsOf(textOf(note)), ...taggedPeople(note)];
    for (const key of keys) {
      const known = holding.get(key);
      if (known) known.push(note);
      else holding.set(key, [note]);
    }
  });
  const bearers = Map.groupBy(people, firstNameInNotes);
  const found = new Map<string, NoteEngagement>();
  await eachInSteps(people, (contact) => {
    const name = firstNameInNotes(contact);
    const isShared = (bearers.get(name)?.length ?? 0) > 1;
    const [first = ''] = wordsOf(name);
    const own = new Set([...(holding.get(first) ?? []), ...(holding.get(contact.id) ?? [])]);
    found.set(contact.id, _contactNoteEngagement(contact, [...own], now, isShared));
  });
  return found;
}

async function standingOf(app: App, companyId: string): Promise<AccountStanding> {
  const { store, loadConfig, now: time } = app;
  const theirs = store.get('partner', companyId) ? { partnerId: companyId } : { companyId };
  const people = (await store.find('contact', theirs)).filter((contact) => !isUnderReview(contact));
  const [communication, notes] = await Promise.all([
    communicationWith(app, { companyId, people }),
    store.findAny('note', { companyId: [companyId], entityId: [companyId] }),
  ]);
  const notesOf = Map.groupBy(notes, ({ contactId, entityId }) => contactId || entityId);
  const { aiPersona: persona } = loadConfig();
  const now = time();
  const noted = await engagementInNotes(notes, people, now);
  const known = (id: string): Known => ({
    communication: communication.get(id) ?? addUp([]),
    notes: notesOf.get(id) ?? [],
    noted: noted.get(id) ?? { mentions: 0, lastDate: '' },
    persona,
    now,
  });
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
    ghosted: isGhosted(all, notes, now),
    metrics: { engagedCount: engaged.size, contactCount: people.length },
    power: power ? { letter: power.letter, label: power.label } : { letter: '—', label: 'No contacts on account' },
    depth: _depthRating(engaged.size, people.length),
    perContact,
  };
}

/** An account with more open deals shows the others as they were last rated. */
const mostRated = 12;

const account = { companyId: z.string().min(1), name: z.string().optional() };

export const answerStanding: Answered[] = [
  answer(companyRelationship, account, ({ companyId }, app) => standingOf(app, companyId)),
  answer(companyDealRatings, account, async ({ companyId }, app) => {
    // However good a lost deal once was, it says nothing good of the account any more.
    const found = (await app.store.find('opportunity', { companyId })).filter((deal) => !isLost(deal));
    const rater = app.use(deals);
    let left = mostRated;
    const rated: DealRating[] = [];
    for (const deal of found) {
      const now = isOpen(deal) && left-- > 0 ? await rater._computeOppRating(deal) : undefined;
      const [grade, score] = now ? [now.letter, now.score] : [deal.dealGrade, Number(deal.dealScore) || 0];
      if (grade) rated.push({ id: deal.id, name: displayName('opportunity', deal), grade: String(grade), score });
    }
    return { ok: true, deals: rated };
  }),
];
