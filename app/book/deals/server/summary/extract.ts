import { z } from 'zod';
import { assistant } from '#ai/models/server/door.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { accountOf, type Opportunity } from '../../shared/opportunity.ts';
import { extractSummary } from '../../shared/rating-routes.ts';
import { choiceFields } from '../../shared/summary-fields.ts';
import { tellsOf } from '../rating/on-file.ts';
import { parse } from './pull-summary.ts';

const longest = 2000;
const most = 30;

const choices = choiceFields
  .map(({ key, options }) => `"${key}": one of ${options.map((option) => `"${option}"`).join(', ')}, or ""`)
  .join('\n ');
const task = `Below is what a seller has on file about a deal. Fill in its qualification from that alone; leave out what nothing says.
Answer with one JSON object and nothing else:
{${choices}
 "risks", "objections", "nextSteps", "decisionProcess": lists of short sentences
 "competition": the rivals that were named
 "why": {the key of each choice you made: a few words on what says so}
 "asOf": "the day of the newest entry that you used, YYYY-MM-DD"}`;

interface Sources {
  notes: Note[];
  activities: AnyRecord[];
  documents: AnyRecord[];
}

/** What is filed on the deal, and what its account's records say about it. */
async function sourcesOf({ store }: App, deal: Opportunity): Promise<Sources> {
  const [{ id }, companyId] = [deal, accountOf(deal)];
  const about = async (type: 'note' | 'activity'): Promise<AnyRecord[]> => {
    const [own, named, ofAccount] = await Promise.all([
      store.find(type, { entityId: id }),
      store.find(type, { opportunityId: id }),
      companyId ? store.find(type, { companyId }) : [],
    ]);
    const general = (ofAccount as (Note & AnyRecord)[]).filter((one) => tellsOf(id, one));
    return [...new Map([...own, ...named, ...general].map((one) => [one.id, one as unknown as AnyRecord])).values()];
  };
  const [notes, activities, documents] = await Promise.all([
    about('note'),
    about('activity'),
    store.find(tableName('document'), { entityId: id }),
  ]);
  return { notes: notes as (Note & AnyRecord)[], activities, documents: documents.filter(({ extractedText }) => extractedText) };
}

function lines(title: string, rows: readonly (readonly [when: unknown, text: string])[]): string {
  const newest = rows.filter(([, text]) => text.trim()).toSorted(([a], [b]) => String(b ?? '').localeCompare(String(a ?? '')));
  const written = newest.slice(0, most).map(([when, text]) => `[${_cfDayOf(String(when ?? ''))}] ${text.trim().slice(0, longest)}`);
  return written.length ? `## ${title}\n${written.join('\n')}` : '';
}

export const answerExtract: Answered = answer(extractSummary, { oppId: z.string() }, async ({ oppId }, app) => {
  const deal = app.store.get('opportunity', oppId);
  if (!deal) return { ok: false, error: 'That deal is not on file.' };
  const { notes, activities, documents } = await sourcesOf(app, deal);
  const counts = { notes: notes.length, activities: activities.length, documents: documents.length };
  if (!notes.length && !activities.length && !documents.length) return { ok: false, error: 'Nothing is on file about this deal yet.' };
  const filed = [
    lines(
      'Notes',
      notes.map((note) => [note.date ?? note.createdAt, textOf(note)]),
    ),
    lines(
      'Activities',
      activities.map(({ date, createdAt, subject = '', notes: said = '' }) => [date ?? createdAt, `${subject} ${said}`]),
    ),
    lines(
      'Documents',
      documents.map(({ uploadedAt, filename, extractedText }) => [uploadedAt, `${filename}: ${extractedText}`]),
    ),
  ];
  const said = await app.use(assistant).answer({
    task: 'analyze',
    kind: 'json',
    text: `${task}\n\nThe deal: ${deal.name ?? ''}\n${filed.filter(Boolean).join('\n\n')}`,
    history: [],
    context: '',
    maxTokens: 1800,
  });
  if (!said.ok) return { ok: false, error: said.error };
  const extracted = parse(said.text, choiceFields);
  return extracted ? { ok: true, extracted, counts } : { ok: false, error: 'The AI’s answer could not be read. Try again.' };
});
