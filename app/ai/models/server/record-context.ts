import type { App } from '#core/server/app.ts';
import { isTableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { isAiNote } from '#book/notes/shared/ai-note.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { techStackOf } from '#book/companies/shared/tech-stack.ts';
import type { RecordContext } from './door.ts';

const longestFact = 400;
const longestNote = 1200;
const most = { people: 25, deals: 15, notes: 12 };

/** What an AI can do nothing with: ids, stamps, pictures and what the app keeps for itself. */
const ofNoUse = /^_|^(id|cardId|name)$|(Id|Ref|At|Logo|logo|photo|photoUrl)$|^(created|updated)By|InstallId$/;

function factLines(record: AnyRecord): string[] {
  const facts = Object.entries(record).filter(
    ([key, value]) => ['string', 'number', 'boolean'].includes(typeof value) && value !== '' && !ofNoUse.test(key),
  );
  return facts.map(([key, value]) => `${labelOf(key)}: ${String(value).slice(0, longestFact)}`);
}

function section(title: string, lines: readonly string[]): string {
  return lines.length ? `## ${title}\n${lines.join('\n')}` : '';
}

const newestFirst = (a: Note, b: Note): number => String(b.date ?? b.createdAt).localeCompare(String(a.date ?? a.createdAt));

async function notesOf({ store }: App, type: Table, id: string): Promise<string[]> {
  const filed = await store.find('note', type === 'company' ? { companyId: id } : { entityId: id });
  const people = filed.filter((note) => !isAiNote(note) && !note.system && textOf(note).trim()).toSorted(newestFirst);
  return people
    .slice(0, most.notes)
    .map((note) => `[${_cfDayOf(String(note.date ?? note.createdAt))}] ${textOf(note).trim().slice(0, longestNote)}`);
}

async function accountLines({ store }: App, companyId: string): Promise<string[]> {
  const [people, deals] = await Promise.all([store.find('contact', { companyId }), store.find('opportunity', { companyId })]);
  return [
    section(
      'People',
      people
        .slice(0, most.people)
        .map((person) => [displayName('contact', person), person.jobTitle || person.title].filter(Boolean).join(', ')),
    ),
    section(
      'Deals',
      deals.slice(0, most.deals).map((deal) =>
        factLines({ ...deal })
          .slice(0, 8)
          .join('; '),
      ),
    ),
  ];
}

/** What the book holds about a record: its facts, an account's people, deals and systems, and the latest notes that people wrote. */
export function makeRecordContext(app: App): RecordContext {
  return async (type, id) => {
    const record = isTableName(type) && id ? (app.store.get(type, id) as AnyRecord | null) : null;
    if (!record || !isTableName(type)) return '';
    const account = type === 'company' ? await accountLines(app, id) : [];
    const stack = type === 'company' ? Object.entries(techStackOf(record)).map(([category, used]) => `${category}: ${used}`) : [];
    const notes = await notesOf(app, type, id);
    return [
      section(displayName(type, record), factLines(record)),
      section('Tech stack', stack),
      ...account,
      section('Notes, the newest first', notes),
    ]
      .filter(Boolean)
      .join('\n\n');
  };
}
