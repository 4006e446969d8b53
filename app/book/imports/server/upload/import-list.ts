import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { notes } from '#book/notes/server/door.ts';
import { isMailChoice, refusesMail } from '#book/contacts/shared/contact-status.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { dayOrderOf, readDay } from '#book/records/shared/read-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { dayAndTime } from '#book/records/shared/typed-field.ts';
import { _listMap } from '../../shared/column-names.ts';
import { importList, type ListImport } from '../../shared/import-list.ts';
import type { ListCounts } from '../../shared/list-table.ts';
import { listRow } from '../../shared/list-shape.ts';
import { withAddresses } from '../../shared/people-rows.ts';
import { importLog, listAccounts, recordImports, type Row } from '../door.ts';

const source = 'list-import';
const noteHeading = new RegExp(
  rawLines`
    ^(?:
      notes?|comments?|remarks?|history|message|details|summary|what happened|activity|notiz(?:en)?|bemerkung(?:en)?|kommentare?|
      remarques?|commentaires?|notas?|comentarios?|notities?|opmerking(?:en)?
    )$
  `,
  'i',
);
const dayHeading = /^(?:(?:note|call|meeting|contact|activity) )?(?:date|day|when)$|^(?:datum|fecha|data|dato)$/i;

interface Line {
  company: string;
  person: Row;
  note: string;
  /** Empty where the row names none, and null where it can't be read. */
  date: string | null;
  record?: { type: 'company' | 'contact'; id: string };
}

/** The rows, and the columns that hold something which none of them takes up. */
function readList({ headers, rows }: ListImport): { lines: Line[]; unread: string[] } {
  const map = _listMap(headers);
  const column = (heading: RegExp): number => headers.findIndex((header, at) => !map[at] && heading.test(header.trim()));
  const [noteAt, dayAt] = [column(noteHeading), column(dayHeading)];
  const choices = headers.flatMap((header, at) => (isMailChoice(header) ? [at] : []));
  const isTaken = (at: number): boolean => Boolean(map[at]) || [noteAt, dayAt, ...choices].includes(at);
  const unread = headers.filter((header, at) => header && !isTaken(at) && rows.some((row) => row[at]?.trim()));
  // Systems write the time behind the day.
  const dayIn = (row: readonly string[]): string => dayAndTime((row[dayAt] ?? '').trim())[0];
  const order = dayOrderOf(rows.map(dayIn));
  const lines = rows.map((row) => {
    const day = dayIn(row);
    const { company = '', companyUrl = '', companyIndustry = '', ...person } = withAddresses(listRow(map, row));
    const isPerson = Boolean(person['email'] || person['name'] || person['firstName'] || person['lastName']);
    return {
      company,
      person: {
        ...(isPerson && person),
        ...(isPerson && choices.some((at) => refusesMail(headers[at]!, row[at])) && { unsubscribed: 'yes' }),
        ...(companyUrl && { companyUrl }),
        ...(companyIndustry && { companyIndustry }),
      },
      note: (row[noteAt] ?? '').trim(),
      date: day && (readDay(day, order) || null),
    };
  });
  return { lines, unread };
}

/** Gives the rows that stay: each with its account, made where that is wanted. */
async function placeRows(app: App, lines: readonly Line[], existingOnly: boolean, counts: ListCounts): Promise<Line[]> {
  const { coFor, counts: made } = await app.use(listAccounts).forRows({ source, mayCreate: !existingOnly, takesPartners: true });
  const placed: Line[] = [];
  for (const line of lines) {
    const { companyUrl = '', companyIndustry = '', ...person } = line.person;
    const account = await coFor({ company: line.company, companyUrl, companyIndustry, email: person['email'] ?? '' });
    if (account || !existingOnly) {
      const at: Row = account ? { companyId: account.id, company: displayName('company', account) } : {};
      const isPerson = Object.keys(person).length > 0;
      placed.push({
        ...line,
        person: isPerson ? { ...person, ...at } : {},
        ...(account && { record: { type: 'company', id: account.id } }),
      });
    } else counts.skippedNoAccount += 1;
    const due = pause();
    if (due) await due;
  }
  counts.companiesCreated = made.companiesCreated;
  return placed;
}

async function addNote(app: App, { record, note, date }: Line, counts: ListCounts): Promise<void> {
  if (!note || !record) return;
  if (date === null) return void (counts.notesBadDate += 1);
  const known = await app.store.find('note', { entityId: record.id });
  const isSame = (one: Note): boolean => textOf(one).trim() === note && (!date || localDayOf(one.date ?? '') === date);
  if (known.some(isSame)) return void (counts.notesSkipped += 1);
  const at = date && { date: new Date(`${date}T12:00`).toISOString() };
  const added = await app.use(notes).addNoteToEntity(record.type, record.id, { text: note, source, imported: true, ...at });
  if (!added) throw new Error('A note could not be saved. Send the list again: what came in is not added twice.');
  counts.notesAdded += 1;
}

async function take(app: App, sent: ListImport): Promise<ListCounts & { unread: string[] }> {
  const counts: ListCounts = {
    companiesCreated: 0,
    contactsCreated: 0,
    contactsUpdated: 0,
    contactsUnchanged: 0,
    notesAdded: 0,
    notesSkipped: 0,
    notesBadDate: 0,
    skippedNoAccount: 0,
  };
  const { lines: all, unread } = readList(sent);
  const lines = await placeRows(app, all, sent.existingOnly === true, counts);
  const people = lines.filter(({ person }) => Object.keys(person).length);
  const rows = people.map(({ person }) => onlyFilled(person));
  const { ids, summary, items } = await app.use(recordImports).take({ type: 'contact', matchKey: 'email', rows, onFile: 'fill' });
  for (const [at, line] of people.entries()) if (ids[at]) line.record = { type: 'contact', id: ids[at] };
  Object.assign(counts, { contactsCreated: summary.created, contactsUpdated: summary.updated, contactsUnchanged: summary.duplicate });
  for (const line of lines) await addNote(app, line, counts);
  await app
    .use(importLog)
    ._recordImportLog({ kind: 'list', source, label: 'List from an assistant', entityType: 'contact', summary, items });
  return { ...counts, unread };
}

export const answerImportList: Answered = answer(
  importList,
  { headers: z.array(z.string()), rows: z.array(z.array(z.string())).min(1), existingOnly: z.boolean().optional() },
  async (sent, app) => ({ ok: true, ...(await take(app, sent)) }),
);
