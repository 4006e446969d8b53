import type { Store } from '#core/server/store.ts';
import { isProtected } from '#book/records/shared/columns.ts';
import { firstText, lacks, type Fields } from '#book/records/shared/first-text.ts';
import { openBook, type Book } from './book.ts';
import type { Client, Entry } from './client.ts';
import { customValues, loadMeta, standardValues, type Kind, type Meta } from './extras.ts';
import { newReport, type FilledField, type RecordKind, type Report } from './report.ts';
import { takeCompany, takeDeal, takeNote, takePerson } from './take.ts';

const whats = ['companies', 'people', 'deals', 'notes'] as const;
export type What = (typeof whats)[number];
export type Choice = { [Name in What]?: boolean };
export interface ImportOptions {
  what?: Choice;
  /** Reads and counts everything, and writes nothing. */
  dryRun: boolean;
  /** Only what belongs to this company of Pipeline CRM. */
  companyPid?: string;
}
/** Where a note goes, and what it holds. */
export interface PipelineNote {
  target: { type: RecordKind; id: string };
  text: string;
  date: string;
  author: string;
  noteId: string;
}
export interface Dependencies {
  client: Client;
  store: Store;
  /** True when the note was added, false when the record holds it already. */
  addNote(note: PipelineNote): Promise<boolean>;
  registerFields(fields: Report['fields']): Promise<void>;
  progress(step: string, report: Report): void;
}

/** One import under way, as the steps share it. */
export interface Run {
  book: Book;
  report: Report;
  store: Store;
  dryRun: boolean;
  addNote: Dependencies['addNote'];
  /** The fields of the account's own that the record lacks; they are counted. */
  extras(kind: Kind, type: RecordKind, entry: Entry, record: Fields): { [field: string]: string };
}

const takers: { readonly [Name in What]: (run: Run, entry: Entry) => Promise<void> } = {
  companies: takeCompany,
  people: takePerson,
  deals: takeDeal,
  notes: takeNote,
};

/** Brings companies, people, deals and notes in, each once however often it runs. Fields on file keep their values. */
export async function runImport(d: Dependencies, { what, dryRun, companyPid }: ImportOptions): Promise<Report> {
  const report = newReport(dryRun);
  const meta = await loadMeta(d.client);
  report.fieldWarnings = meta.warnings;
  const filled = new Map<string, FilledField & { type: RecordKind }>();
  const run = makeRun(d, await openBook(d.store, dryRun), report, meta, filled);
  for (const name of whats) {
    if (companyPid ? name === 'companies' : !what?.[name]) continue;
    const read = await d.client.all(`/${name}`, {}, async (entries) => {
      for (const entry of entries) if (!companyPid || companyOf(entry) === companyPid) await takeOne(run, name, entry);
      d.progress(`Reading ${name}`, report);
    });
    if (read.ok) continue;
    Object.assign(report, { ok: false, error: read.error ?? '' });
    break;
  }
  for (const { type, ...field } of [...filled.values()].toSorted((a, b) => b.count - a.count)) report.fields[type].push(field);
  if (!dryRun) await d.registerFields(report.fields);
  return report;
}

function companyOf(entry: Entry): string {
  return firstText(entry, 'company_id') || firstText((entry['company'] as Fields | null) ?? {}, 'id');
}

async function takeOne(run: Run, name: What, entry: Entry): Promise<void> {
  try {
    await takers[name](run, entry);
  } catch (error) {
    const word = { companies: 'company', people: 'person', deals: 'deal', notes: 'note' }[name];
    run.report.errors.push(`${word} ${firstText(entry, 'id')}: ${(error as Error).message}`);
  }
}

function makeRun(
  { store, addNote }: Dependencies,
  book: Book,
  report: Report,
  meta: Meta,
  filled: Map<string, FilledField & { type: RecordKind }>,
): Run {
  return {
    book,
    report,
    store,
    dryRun: report.dryRun,
    addNote,
    extras(kind, type, entry, record) {
      const fields: { [field: string]: string } = {};
      for (const { key, label, value } of [...customValues(kind, entry, meta), ...standardValues(kind, entry)]) {
        if (isProtected(key) || !lacks(record, key) || fields[key]) continue;
        fields[key] = value;
        const known = filled.get(`${type}:${key}`) ?? { type, key, label, count: 0 };
        filled.set(`${type}:${key}`, { ...known, count: known.count + 1 });
      }
      return fields;
    },
  };
}
