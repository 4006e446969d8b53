import { assistant } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import type { App } from '#core/server/app.ts';
import { type AnyRecord, tableName, type TableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isLost, isWon } from '#book/deals/shared/stages.ts';
import { _flatItem } from '#book/notes/shared/evaluation.ts';
import { textOf } from '#book/notes/shared/note.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { COMPETITOR_KNOWLEDGE, type Competitor, type KnowledgeKey, type Researched } from '../shared/competitor.ts';
import { dealsAgainst, notesNaming } from './deals.ts';
import { names } from './known.ts';

const keys = Object.keys(COMPETITOR_KNOWLEDGE) as KnowledgeKey[];
const longest = 700;
const longestSource = 6000;
const mostSources = 30;

/** Only what a profile has, as plain text: an AI can add no field to a record. */
export function _compCleanFold(parsed: unknown): { [Key in KnowledgeKey]?: string } {
  const given = parsed && typeof parsed === 'object' ? (parsed as Record<string, unknown>) : {};
  const texts = keys.map((key) => {
    const text = [given[key]].flat().map(_flatItem).filter(Boolean).join('; ');
    return [key, text.replace(/\s+/g, ' ').trim().slice(0, longest)] as const;
  });
  return Object.fromEntries(texts.filter(([, text]) => text));
}

/** What the book says of it: its documents, the notes that name it, and the deals it was met in. */
async function sourcesOf(app: App, competitor: Competitor, deals: readonly Opportunity[]): Promise<string[]> {
  const { store } = app;
  const isNamed = names(competitor.name ?? '');
  const table = tableName('document');
  const documents = [
    ...(await store.find(table, { entityId: competitor.id })),
    ...store.findLeanIds(table, store.getLinked(competitor.id)),
  ].filter((one) => one['extractedText']);
  const notes = [...(await store.find('note', { entityId: competitor.id })), ...(await notesNaming(app, isNamed))];
  const all = [
    ...documents.map((one) => `Document ${firstText(one, 'filename', 'name')}:\n${String(one['extractedText'])}`),
    ...deals.map(
      ({ name, stage, dealSummary, closeReason, lostReason, wonReason, notes: said }) =>
        `Deal ${name ?? ''}, ${stage ?? 'open'}: ${[closeReason, lostReason, wonReason, said, ...Object.values(dealSummary ?? {})].filter(Boolean).join('; ')}`,
    ),
    ...notes.map((note) => `Note of ${_cfDayOf(String(note.date ?? note.createdAt))}:\n${textOf(note)}`),
  ];
  return [...new Set(all)].slice(0, mostSources).map((source) => source.slice(0, longestSource));
}

function request(name: string, wanted: readonly KnowledgeKey[], web: boolean): string {
  const shape = wanted.map((key) => `"${key}": "${COMPETITOR_KNOWLEDGE[key]}"`).join(',\n ');
  return `Write what a seller should know of the competitor ${name}. Use the sources in the context${web ? ' and what the live web says' : ' and nothing else'}; leave out what they don't say.
Answer with one JSON object and nothing else:
{${shape}}`;
}

/** Fills a competitor's profile. What somebody typed stays, unless it is to be rewritten. */
export async function research(
  app: App,
  type: TableName,
  competitor: Competitor,
  { web, overwrite }: { web: boolean; overwrite: boolean },
): Promise<Researched | Refused> {
  const name = competitor.name?.trim();
  if (!name) return { ok: false, error: 'Give this competitor a name first.' };
  const kept = overwrite ? [] : keys.filter((key) => firstText(competitor, key));
  const deals = await dealsAgainst(app, competitor);
  // Why deals are won and lost is learnt from deals alone, whatever the web or a model says.
  const unknown: readonly (KnowledgeKey | false)[] = [!deals.some(isWon) && 'whyWeWin', !deals.some(isLost) && 'whyWeLose'];
  const wanted = keys.filter((key) => !kept.includes(key) && !unknown.includes(key));
  const sources = await sourcesOf(app, competitor, deals);
  if (!sources.length && !web)
    return {
      ok: false,
      error: `Nothing is on file about ${name} yet. File a document, link a deal, or let the research use the live web.`,
    };
  if (!wanted.length) return { ok: true, filled: [], kept, sources: 0, web: false, note: 'There is nothing left to fill in.' };
  const said = await app.use(assistant).answer({
    task: 'analyze',
    kind: 'json',
    text: request(name, wanted, web),
    history: [],
    context: sources.join('\n\n'),
    webSearch: web,
    maxTokens: 2500,
  });
  if (!said.ok) return { ok: false, error: said.error };
  const found = Object.entries(_compCleanFold(answerObject(said.text))).filter(([key]) => wanted.includes(key as KnowledgeKey));
  if (!found.length) return { ok: false, error: 'The AI’s answer could not be read. Try again.' };
  // Somebody may have typed meanwhile.
  const now = app.store.get(type, competitor.id);
  const free = found.filter(([key]) => overwrite || !now || !firstText(now, key));
  const fields = { ...Object.fromEntries(free), researchedDate: localDay(new Date(app.now())), researchSources: sources.length };
  await app.store.patch(type, competitor.id, fields as Partial<AnyRecord>);
  const searched = said.searched === true;
  const note = web && !searched ? { note: 'This AI can’t search the web, so it used what is on file and what it knows.' } : {};
  return { ok: true, filled: free.map(([key]) => key), kept, sources: sources.length, web: searched, ...note };
}
