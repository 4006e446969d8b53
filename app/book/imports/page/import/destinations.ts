import { on } from '#core/page/handlers.ts';
import { normalizeFieldName } from '../../shared/field-names.ts';
import { ask } from '#core/page/ask.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { isMailChoice } from '#book/contacts/shared/contact-status.ts';
import { CUSTOM_LISTS, type ColumnRegistry } from '#book/records/shared/column-registry.ts';
import { columnConfig, customColumns } from '#book/records/shared/column-routes.ts';
import {
  fieldForHeading,
  isCompanyLink,
  isPlainName,
  isStatusName,
  isTagsName,
  passedOnFrom,
  personsPage,
  plainHeading,
  vagueFieldFor,
} from '../../shared/column-names.ts';
import { importDefinition, isBuiltIn, type ImportDefinition } from '../../shared/import-definition.ts';
import { KEEP, upload } from './state.ts';

const usualTypes = ['contact', 'company', 'opportunity'] as const;

let registry: Partial<ColumnRegistry & { columns: string[] }> = {};
/** What the records of a type carry, also from columns that earlier lists brought. */
const carried = new Map<string, readonly string[]>();

/** Reads the fields that users added to the built-in types. */
export async function readCustomFields(): Promise<void> {
  const reads = usualTypes.map(async (type) => {
    const config = await ask(columnConfig, { type });
    if (config.ok) carried.set(type, config.availableFields);
  });
  const [answer] = await Promise.all([ask(customColumns, {}), ...reads]);
  if (!('error' in answer)) registry = answer;
}

/** Whether a column was kept under its own name before. The app's own fields are named like `icpGrade`. */
const wasKept = (header: string, type: string): boolean => !/^[a-z][A-Za-z]*$/.test(header) && carried.get(type)?.includes(header) === true;

/** The fields that the user added to a type, as the Field Manager holds them. */
export function customFields(type: string): readonly string[] {
  const lists = Object.hasOwn(CUSTOM_LISTS, type) ? CUSTOM_LISTS[type as keyof typeof CUSTOM_LISTS] : undefined;
  return on._fmFields[type] ?? (lists && registry[lists.added]) ?? [];
}

export function definitionOf(type: string): ImportDefinition {
  return importDefinition(type, Object.hasOwn(upload._uploadCustomDefs, type) ? upload._uploadCustomDefs[type] : undefined);
}

/** Every field that a column can go to: the key first, then the type's fields, then those that users added or that go to another record. */
export function destinations(type: string): string[] {
  const { matchKey, fields } = definitionOf(type);
  const global = type === 'contact' ? (on._globalCustomColumns ?? registry.columns ?? []) : [];
  return [...new Set([matchKey, ...fields, ...customFields(type), ...global, ...passedOnFrom(type)])];
}

const isPerson = (type: string): boolean => type === 'contact' || type === 'lead';
const letters = (text: string): string => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');

/** Beside first and last names, a "Name" that holds neither is that of their company. */
function nameOfFirm(headers: readonly string[], rows: readonly unknown[][], mapping: { [column: string]: string }): void {
  const [first, last, name, firm] = ['firstName', 'lastName', 'name', 'company'].map((field) =>
    headers.findIndex((column) => mapping[column] === field),
  );
  if (firm! >= 0 || [first, last, name].some((at) => at! < 0)) return;
  const cell = (row: readonly unknown[], at = 0): string =>
    String(row[at] ?? '')
      .trim()
      .toLowerCase();
  const filled = rows.filter((row) => cell(row, name) && cell(row, last));
  const others = filled.filter((row) => ![first, last].some((at) => cell(row, at) && cell(row, name).includes(cell(row, at))));
  if (others.length > filled.length / 2) mapping[headers[name!]!] = 'company';
}

/** The columns of first and of last names, where a sheet has both. */
export function halvesOfName(headers: readonly string[]): readonly string[] {
  const halves = ['firstName', 'lastName'].flatMap((half) => headers.find((header) => fieldForHeading(header, 'contact') === half) ?? []);
  return halves.length === 2 ? halves : [];
}

/** Gives a column a field, unless either has gone. */
type Take = (column: string, field: string) => void;

/** A person's profile is no page of their company. */
const ofCompany = /^company(?:Url|LinkedinUrl)$/;

/** In a list of partners or dealers, the "Contact person" works at the "Partner", whose own the plain "Email" is. */
function takeContactsOfFirms(headers: readonly string[], take: Take): void {
  const ofContact = headers.filter((header) => /^contact[\s_-]/i.test(header));
  for (const header of ofContact) take(header, fieldForHeading(plainHeading(header, 'contact'), 'contact'));
  const firm = ofContact.length > 0 && headers.find((header) => /^(?:partner|reseller|dealer|distributor)(?: ?name)?$/i.test(header));
  if (firm) take(firm, 'company');
}

/** Whether a column that no field takes is brought in under its own name. */
function isKept(header: string, cells: readonly unknown[], type: string): boolean {
  // Who wants no mail must not get any because nobody looked at that column.
  if (isPerson(type) && isMailChoice(header)) return true;
  // Nor may a deal that is lost count as open.
  if (type === 'opportunity' && isStatusName(header) && cells.some((cell) => /^(?:won|lost)$/i.test(String(cell).trim()))) return true;
  // A list that was taken out, edited and brought back has these columns too; and by an id kept on another type, people find their company.
  return isTagsName(header) || wasKept(header, type) || (isCompanyLink(header) && usualTypes.some((one) => wasKept(header, one)));
}

/** What the cells of a column tell, whatever it is called. */
function takeByCells(headers: readonly string[], rows: readonly unknown[][], type: string, take: Take): void {
  const holds = (at: number, test: (cell: string) => boolean): boolean => rows.some((row) => test(String(row[at])));
  // A column called "URL" may well hold profiles.
  const [profile, address] =
    type === 'company' ? (['companyLinkedinUrl', /^\S*linkedin\.com\/company\//i] as const) : (['linkedIn', personsPage] as const);
  for (const [at, header] of headers.entries()) if (holds(at, (cell) => address.test(cell))) take(header, profile);
  if (type === 'contact') takeContactsOfFirms(headers, take);
  // A list that begins with its first row names no column.
  if (isPerson(type))
    for (const [at, header] of headers.entries())
      if (/^Column \d+$/.test(header) && holds(at, (cell) => isFullAddress(cell.trim()))) take(header, 'email');
}

/** What a column is called: the surest reading of all columns first. */
function takeByHeading(headers: readonly string[], type: string, take: Take): void {
  // Beside the company's, a plain "Name" is that of a person.
  const namesFirm = headers.some((header) => fieldForHeading(header, 'contact') === 'company');
  const isOfPerson = (header: string): boolean => type === 'company' && namesFirm && isPlainName(header);
  const readings = [
    (header: string) => header,
    // The "Type" of a partner is its `partnerType`.
    (header: string) => (isBuiltIn(type) ? '' : type + header),
    (header: string) => (isOfPerson(header) ? '' : fieldForHeading(header, type)),
    (header: string) => normalizeFieldName(header, type),
  ];
  for (const said of [headers, headers.map((header) => plainHeading(header, type))])
    for (const read of readings) for (const [at, header] of headers.entries()) take(header, read(said[at]!));
}

/** Proposes a field for each column, no field twice but for a name that stands in two. What nobody can tell is left out. */
export function propose(headers: readonly string[], rows: readonly unknown[][], type: string): { [column: string]: string } {
  const free = new Map(destinations(type).map((field) => [letters(field), field]));
  const mapping: { [column: string]: string } = {};
  const ofPeople = new Set(headers.filter((_, at) => rows.some((row) => personsPage.test(String(row[at])))));
  const take: Take = (column, field) => {
    const found = free.get(letters(field));
    if (!found || Object.hasOwn(mapping, column) || (ofCompany.test(found) && ofPeople.has(column))) return;
    mapping[column] = found;
    free.delete(letters(field));
  };
  takeByCells(headers, rows, type, take);
  takeByHeading(headers, type, take);
  const hasName = Object.values(mapping).some((field) => /^(?:first|last)?name$/i.test(field));
  for (const header of headers) {
    const field = vagueFieldFor(header, type);
    if (field !== 'name' || !hasName) take(header, field);
  }
  if (isPerson(type)) nameOfFirm(headers, rows, mapping);
  for (const [at, header] of headers.entries()) {
    const cells = rows.map((row) => row[at]);
    if (!Object.hasOwn(mapping, header) && isKept(header, cells, type)) mapping[header] = KEEP + header;
  }
  if (!Object.hasOwn(upload._uploadCustomDefs, type) || !free.has('name')) return mapping;
  const halves = halvesOfName(headers).filter((header) => !Object.hasOwn(mapping, header));
  if (halves.length === 2) return { ...mapping, ...Object.fromEntries(halves.map((half) => [half, 'name'])) };
  const named = nameColumn(headers, rows, mapping);
  if (named) take(named, 'name');
  return mapping;
}

/** How many columns have a field in records of a type. A list that names no person holds none, though people have a company and a city too. */
function fitting(headers: readonly string[], type: string): number {
  const fields = Object.values(propose(headers, [], type)).filter((field) => !field.startsWith(KEEP));
  return isPerson(type) && !fields.some((field) => /^(?:email|name|firstName|lastName)$/.test(field)) ? 0 : fields.length;
}

/** A type that has a field for at least two more of the file's columns: people are easily brought in as companies, and products as deals. */
export function betterType(): string | undefined {
  const { _uploadHeaders: headers, _uploadEntity: type } = upload;
  if (!isBuiltIn(type)) return undefined;
  const own = fitting(headers, type);
  // A lead is a person as a contact is; who they are is the user's word.
  const kind = type === 'lead' ? 'contact' : type;
  return [...usualTypes, 'product' as const].find((one) => one !== kind && fitting(headers, one) >= own + 2);
}

/** Whether a list of companies names people there as well, whom an import of companies leaves out. */
export function namesPeople(headers: readonly string[]): boolean {
  const fields = headers.map((header) => fieldForHeading(header, 'contact') || fieldForHeading(plainHeading(header, 'contact'), 'contact'));
  const isPerson = (field: string, at: number): boolean =>
    /^(?:name|firstName|lastName)$/.test(field) && fieldForHeading(headers[at]!, 'company') !== 'companyName';
  return fields.includes('email') && fields.some(isPerson);
}

/** Half of a person's name, which is nothing's whole name. */
const partOfName = /^(?:first|last|given|family|middle|fore|sur|nick|user)[ _-]?name$/i;

/** Who has to do with a place, and gives it no name. */
const ofSomebody = /^(?:buyer|seller|owner|tenant|landlord|client|customer|contact|agent|broker|manager)s?\b/i;

/** A number such as "MLS1234" has none. */
const aWord = /(?<!\S)\p{L}{2,}(?!\S)/u;

/** The column that tells the rows from one another best: one called a name, else one of words that never repeat. */
export function nameColumn(
  headers: readonly string[],
  rows: readonly unknown[][],
  taken: { [column: string]: string } = {},
): string | undefined {
  const columns = headers
    .map((header, at) => ({ header, values: rows.map((row) => String(row[at] ?? '').trim()) }))
    .filter(({ header }) => !Object.hasOwn(taken, header))
    .toSorted((a, b) => Number(partOfName.test(a.header)) - Number(partOfName.test(b.header)));
  const distinct = columns.filter(({ values }) => new Set(values).size === values.length);
  const inWords = distinct.find(({ values }) => values.some((value) => /\p{L}{2}/u.test(value)));
  const called = columns.find(({ header }) => /name$/i.test(header));
  // A place without a name of its own is called by its address, unless the list begins with what it lists, such as "Warehouse".
  const first = distinct.find(({ header, values }) => header === headers[0] && values.some((value) => aWord.test(value)));
  if (Object.values(taken).includes('address')) return (called && !ofSomebody.test(called.header) ? called : first)?.header;
  return (called ?? inWords ?? distinct[0] ?? columns[0])?.header;
}
