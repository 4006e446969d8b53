/** Reads the companies that a pasted text, a file or a filed report names. */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { _parseCsvBuffer } from '#core/server/csv.ts';
import { eachInSteps, mapInSteps } from '#core/server/pause.ts';
import { _sheetParse } from '#core/server/table-file.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { tableFileEndings, type TableFile } from '#core/shared/table-file.ts';
import { companies } from '#book/companies/server/door.ts';
import type { AccountRow } from '#book/imports/server/door.ts';
import { _listShape, listRow } from '#book/imports/shared/list-shape.ts';
import { documentFiling, textExtraction } from '#book/documents/server/door.ts';
import { nameIndex } from '#book/search/server/door.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';

export interface Named {
  /** What each line of a list says of a company. */
  rows: AccountRow[];
  /** The accounts that a text names which is no list. */
  ids: string[];
}

const listMark = /^(?:[^\p{L}\p{N}\s]+|\d{1,3}[.)])\s+/u;

/** Whether a company of this name is on file. */
type OnFile = (name: string) => boolean;

/** Without a heading that names them, the companies stand in the column with most accounts on file, or else in the first with words. */
function columnOfNames(rows: readonly (readonly string[])[], isOnFile: OnFile): number {
  const some = rows.slice(0, 200);
  const columns = Array.from({ length: Math.max(0, ...some.map(({ length }) => length)) }, (_, at) => some.map((row) => row[at] ?? ''));
  const known = columns.map((cells) => cells.filter(isOnFile).length);
  const most = Math.max(...known);
  const withWords = columns.findIndex((cells) => cells.filter((cell) => /\p{L}/u.test(cell)).length > cells.length / 2);
  return Math.max(0, most > 0 ? known.indexOf(most) : withWords);
}

function rowsOf({ headers, rows }: Pick<TableFile, 'headers' | 'rows'>, isOnFile: OnFile): AccountRow[] {
  const shape = _listShape({ headers, rows });
  const has = (field: string): boolean => shape?.map.includes(field) === true;
  if (shape && (has('company') || (has('companyUrl') && !shape.people))) return shape.rows.map((row) => listRow(shape.map, row));
  // On a list of companies alone, their column may just be called "Name".
  const column = columnOfNames([headers, ...rows], isOnFile);
  const isHeading = /^(?:company |account )?names?$|^(?:companies|exhibitors?|accounts?|sponsors?)$/i.test(headers[column]?.trim() ?? '');
  return (isHeading || !headers.length ? rows : [headers, ...rows]).map((row) => ({ company: row[column] ?? '' }));
}

/** Where an exhibitor stands: "Booth 12", "Hall 5 / B12". */
const spot = rawLines`(?:booth|stand|table|halle?)(?: ?#?(?=\w*\d)\w{1,6}| \w(?!\w))(?: ?/ ?\w{1,6})?`;
/** What a programme has between its exhibitors: headings, booths, the letters of the alphabet. */
const noCompany = new RegExp(
  rawLines`
    ^(?:
      (?:our |all |(?:title|platinum|diamond|gold|silver|bronze|premium) )?
      (?:exhibitors?|sponsors?|partners?|attendees|companies|aussteller|sponsoren|exposants|expositores|espositori)
      (?: ?list|liste|verzeichnis)?(?: 20\d\d)?(?: \(\d+\))?:?|
      (?:company |account )?names?|${spot}(?:[^\p{L}\p{N}]+${spot})*|(?:booth|stand|table|halle?)\b.{0,10}|\p{L}|[^\p{L}]*
    )$
  `,
  'iu',
);
/** What stands behind a company there. */
const behindName = new RegExp(
  rawLines`
    (?:\s*(?:[-–—|,·]\s*|\()
    (?:${spot}|(?:\w+ )?sponsor|(?:https?://|www\.)?[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}(?:/\S*)?)\)?)+$
  `,
  'i',
);
/** "Acme, Boston, MA" or "Acme, 50667 Köln"; a list of exhibitors often tells where they come from. */
function withoutTown(line: string): string {
  const [, name, state = ''] = /^(.+)(?:,|\s[-–—(])\s*[^,]+,\s*([A-Z]{2})\)?(?:,?\s*USA?)?$/.exec(line) ?? [];
  if (name && stateName(state)) return name;
  return line.replace(/(?:,|\s[-–—(])\s*(?:[A-Z]{1,2}-)?\d{4,5} \p{Lu}[^,]*(?:, \p{L}+)?\)?$/u, '');
}
const legalForm = /^(?:inc|llc|ltd|corp|co|llp|lp|plc|gmbh|s\.?a|ag|pc)\b\.?/i;

/** "Acme, Inc., Harlow, Birch and Lee" on one line. */
function betweenCommas(line: string): string[] {
  const pieces = line.split(/,\s+/).reduce<string[]>((all, piece) => {
    if (all.length && legalForm.test(piece)) all.push(`${all.pop()}, ${piece}`);
    else all.push(piece);
    return all;
  }, []);
  return pieces.map((piece) => piece.replace(/^and /i, ''));
}

/** With few commas they may all stand within one name. */
function inOneLine(line: string): string[] {
  const pieces = betweenCommas(line);
  return pieces.length > 3 ? pieces : [line];
}

/** Between a company and what else a line says: "Booth 12: Acme", "104 Acme", "Acme … 12", "Ann Lee, Acme". */
const apart = /([,;:]\s+|\s*(?:\.{3,}|…)\s*|\s+[-–—|/]\s+|\s{2,}|\s+[(<[]|\s*[*†]+$|^#?\d{1,4}\s+)/;

/** The accounts that a line names, each set off from the rest; such a mark may also stand within a name. */
function namedWithin(line: string, isOnFile: OnFile): string[] {
  const [pieces, found] = [line.split(apart), [] as string[]];
  for (let at = 0; at < pieces.length; at += 2) {
    const name = (length: number): string => pieces.slice(at, at + length).join('');
    const length = [5, 3, 1].find((one) => isOnFile(name(one)));
    if (!length) continue;
    found.push(name(length));
    at += length - 1;
  }
  return found;
}

const aSite = /^(?:https?:\/\/)?[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}(?:\/\S*)?$/i;

/** Directories have each company's site below its name; elsewhere a site stands for a company of its own. */
function withSites(lines: readonly string[]): AccountRow[] {
  const sites = lines.filter((line) => aSite.test(line));
  const isBelow = sites.length > lines.length / 3 && lines.every((line, at) => !aSite.test(line) || !aSite.test(lines[at - 1] ?? line));
  if (!isBelow) return lines.map((company) => ({ company }));
  return lines.flatMap((company, at) => {
    const below = lines[at + 1] ?? '';
    return aSite.test(company) ? [] : { company, ...(aSite.test(below) && { companyUrl: below }) };
  });
}

/** A line is one name where that is on file, and several where one of them is. */
async function asOnFile(rows: readonly AccountRow[], isOnFile: OnFile): Promise<AccountRow[]> {
  return (
    await mapInSteps(rows, (row) => {
      const { company = '', companyUrl } = row;
      if (companyUrl || isOnFile(company)) return row;
      const all = rows.length > 1 ? [] : betweenCommas(company);
      const names = all.some(isOnFile) ? all : namedWithin(company, isOnFile);
      if (names.length) return names.map((name) => ({ company: name }));
      return aSite.test(company) ? { companyUrl: company } : row;
    })
  ).flat();
}

function inText(given: string, isOnFile: OnFile): AccountRow[] {
  // An AI writes tables between strokes, and headings in bold.
  const text = given
    .replace(/^\s*\|(.*)\|\s*$/gm, (_, row: string) =>
      row
        .split('|')
        .map((cell) => cell.trim())
        .join('\t'),
    )
    .replace(/^[\t:-]+$/gm, '')
    .replaceAll('**', '');
  const lines = text.split(/[\n\r]+/).filter((line) => line.trim());
  const isTable = lines.length > 1 && /[\t,;]/.test(lines[0]!) && _listShape(_parseCsvBuffer(new TextEncoder().encode(text.trim())));
  if (isTable) return rowsOf(_parseCsvBuffer(new TextEncoder().encode(text.trim())), isOnFile);
  const cells = lines.map((line) => line.split(/\t|;(?!\s)/));
  const column = columnOfNames(cells, isOnFile);
  // A comma may stand within a name.
  const pieces = lines.length > 1 ? cells.map((row) => row[column] ?? '') : text.split(/[;\t]+/).flatMap(inOneLine);
  const names = pieces.map((piece) => withoutTown(piece.trim().replace(listMark, '').replace(behindName, '').trim()));
  return withSites(names.filter((name) => !noCompany.test(name)));
}

/** In a report, lines begin with a company; where none does, whichever it mentions counts. */
async function mentioned(app: App, text: string): Promise<string[]> {
  const names = await app.use(nameIndex)();
  const [first, others] = [new Set<string>(), new Set<string>()];
  await eachInSteps(text.split('\n'), (line) => {
    const words = line
      .trim()
      .replace(/^[#|\s]+/, '')
      .replace(listMark, '');
    for (const { start, records } of names.mentionedIn(words)) {
      const companies = records.filter(({ type }) => type === 'company');
      if (companies.length === 1) (start === 0 ? first : others).add(companies[0]!.id);
    }
  });
  return [...(first.size ? first : others)];
}

async function inFile(app: App, isOnFile: OnFile, path: string, name: string, bytes: Uint8Array): Promise<Named> {
  const ending = /\.\w+$/.exec(name.toLowerCase())?.[0] ?? '';
  if (tableFileEndings.split(',').includes(ending))
    return { rows: await asOnFile(rowsOf(await _sheetParse(bytes, name), isOnFile), isOnFile), ids: [] };
  const { text, error } = await app.use(textExtraction)._extractAny(path, '', name);
  if (!text.trim()) throw new Error(error || 'No text could be read in this file.');
  return { rows: [], ids: await mentioned(app, text) };
}

export interface Source {
  text?: string | undefined;
  base64?: string | undefined;
  filename?: string | undefined;
  docId?: string | undefined;
}

/** Throws a sentence for a file that can't be read. */
export async function companiesIn(app: App, { text = '', base64, filename = '', docId }: Source): Promise<Named> {
  const index = await app.use(companies).index();
  const isOnFile: OnFile = (name) => Boolean(index.named(name));
  if (docId) {
    const path = await app.use(documentFiling).pathOf(docId);
    if (!path) throw new Error('This report is not on this computer any more.');
    return inFile(app, isOnFile, path, app.store.get('document', docId)?.filename || basename(path), await readFile(path));
  }
  if (base64 === undefined) return { rows: await asOnFile(inText(text, isOnFile), isOnFile), ids: [] };
  const bytes = Buffer.from(base64, 'base64');
  const folder = await mkdtemp(join(tmpdir(), 'zovira-names-'));
  try {
    const path = join(folder, `list${/\.\w{1,8}$/.exec(filename)?.[0] ?? ''}`);
    await writeFile(path, bytes);
    return await inFile(app, isOnFile, path, filename, bytes);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
