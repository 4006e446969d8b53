import type { App } from '#core/server/app.ts';
import { isTableName, tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { keptFromOutside } from '#ai/mcp/server/door.ts';
import { type Account, accountIdOf, accountWith, companies } from '#book/companies/server/door.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { customTypes } from '#book/records/server/door.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { pluralLabel, singularInSentence } from '#book/records/shared/type-label.ts';
import { aText, type ToolInput } from '../../shared/tool.ts';
import { ToolRefusal, type ToolCall } from '../door.ts';

/** A model may give one item where a list is asked for. */
export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : value ? [value] : [];
}

/** Names or ids, also when they come in one text with commas. */
export function textsOf(value: unknown): string[] {
  return (typeof value === 'string' ? value.split(',') : listOf(value)).map(text).filter(Boolean);
}

/** The types that tools read and write. Rules, queued mail and approvals are not among them: those have tools that wait for a yes. */
export function bookTypes(app: App): TableName[] {
  const types = app.use(customTypes);
  // The Events page shows marketing_event, unless the install has a type of its own for them.
  const hasOwnEvents = types.all().has('event') || app.store.count(tableName('event')) > 0;
  const known = types.withGrid().filter((type: string) => type !== 'event' || hasOwnEvents);
  return [...new Set([...known, 'partner', 'note', 'activity'])].filter(isTableName);
}

/** What people call one record of a type, within a sentence. */
export const kindInWords = ({ use }: App, type: TableName): string => singularInSentence(type, use(customTypes).all().get(type));

const otherWords: { readonly [type: string]: readonly string[] } = {
  company: ['account', 'accounts'],
  contact: ['person', 'people'],
  opportunity: ['deal', 'deals'],
  activity: ['task', 'tasks', 'meeting', 'meetings'],
  marketing_event: ['event'],
};

/** The type that a model named, by its key or by what people call it. */
export function typeNamed(app: App, name: string): TableName {
  const word = name.toLowerCase();
  const types = bookTypes(app);
  const isCalled = (type: string): boolean => {
    const definition = app.use(customTypes).all().get(type);
    return [pluralLabel(type, definition), definition?.labelSingular, ...(otherWords[type] ?? [])].some(
      (one) => one?.toLowerCase() === word,
    );
  };
  const type = types.find((one) => one === word) ?? types.find(isCalled);
  if (!type) throw new ToolRefusal(`There is no record type "${name}". These exist: ${types.join(', ')}.`);
  return type;
}

export const typeIn = (input: ToolInput): string => firstText(input, 'entity_type', 'entityType', 'record_type');

/** The arguments by which a tool is told its record. */
export const aRecord: { readonly [argument: string]: object } = {
  entity_type: aText('The record’s type: company, contact, opportunity, lead, or one from list_entity_types.'),
  entity_id: aText('The record’s id, as search_records gave it.'),
};

export interface Target {
  type: TableName;
  record: AnyRecord;
  /** Its name, else its id. */
  label: string;
}

/** What people call a record. Few notes have a title: they go by how they begin. */
function labelOf(type: string, record: AnyRecord): string {
  const words =
    type === 'note'
      ? textOf(record as Note)
          .trim()
          .replace(/\s+/g, ' ')
      : '';
  return displayName(type, record) || (words && `“${words.slice(0, 80)}${words.length > 80 ? '…' : ''}”`) || record.id;
}

export async function recordWith(app: App, typeName: string, id: string): Promise<Target> {
  const isKept = await keptFromOutside(app);
  const types = typeName ? [typeNamed(app, typeName)] : bookTypes(app);
  for (const type of id ? types : []) {
    const record = app.store.get(type, id);
    if (record && !isKept(record)) return { type, record, label: labelOf(type, record) };
  }
  throw new ToolRefusal(`Not found: no ${typeName || 'record'} with id ${id || '(none)'}. Find it with search_records first.`);
}

/** The first id that the arguments give. Who names several means none of them alone, and not the record of the conversation either. */
export function idIn(input: ToolInput, ...names: string[]): string {
  const given = names.map((name) => input[name]).find(Boolean);
  const [only = '', ...others] = textsOf(given);
  if (others.length) throw new ToolRefusal('Nothing was done: this takes one record at a time. Call it once for each.');
  return only;
}

/** The record that the arguments name; where they name none, the one that the conversation is about. */
export async function recordIn(input: ToolInput, { app, entityType, entityId }: ToolCall): Promise<Target> {
  const [type, id] = [typeIn(input), idIn(input, 'entity_id', 'entityId', 'id')];
  return id ? recordWith(app, type, id) : recordWith(app, type || entityType, entityId);
}

/** The one row that goes by a name, or whose name holds it; `what` is the word for such a row. */
export function _aiResolveByName<Row extends { id: string; name?: string }>(rows: readonly Row[], q: string, what: string): Row {
  const wanted = q.trim().toLowerCase();
  if (!wanted) throw new ToolRefusal(`Say which ${what} — by name.`);
  const named = rows.filter(({ id, name }) => id && name?.trim());
  const nameOf = (row: Row): string => row.name!.trim().toLowerCase();
  const [exact, holding] = [named.filter((row) => nameOf(row) === wanted), named.filter((row) => nameOf(row).includes(wanted))];
  if (exact.length === 1 || holding.length === 1) return exact.length === 1 ? exact[0]! : holding[0]!;
  const names = (some: Row[], most: number): string =>
    some
      .slice(0, most)
      .map(({ name }) => name)
      .join(', ');
  if (holding.length) throw new ToolRefusal(`Several ${what}s match “${q}” — which one? ${names(holding, 6)}`);
  throw new ToolRefusal(`No ${what} is named anything like “${q}”. These exist: ${names(named, 8) || '(none)'}`);
}

/** The ids of the companies that go by this name, else of those whose names hold it in whole words. */
export async function companiesNamed({ use }: App, name: string): Promise<string[]> {
  const wanted = _coNameCanon(name);
  if (!wanted) return [];
  const index = await use(companies).index();
  const holding = index.allNamed(name).length ? [name] : index.names().filter((one) => ` ${one} `.includes(` ${wanted} `));
  return holding.flatMap((one) => index.allNamed(one));
}

/** The account that is meant by a name; where several could be, a sentence that says so. */
export async function accountMeant(app: App, name: string): Promise<Account | string | undefined> {
  const meant = await companiesNamed(app, name);
  if (meant.length <= 1) return accountWith(app.store, meant[0]);
  const some = meant.slice(0, 6).map((id) => `${accountWith(app.store, id)?.name ?? ''} (id: ${id})`);
  return `${meant.length} companies could be meant by “${name}”: ${some.join(', ')}. Ask the user, and say which in companyId.`;
}

/**
 * The account where a person or a deal is to stand, by its id or name; a sentence for none. A name that nobody knows would only be
 * written over that of the account where the record stays.
 */
export async function accountFor(
  app: App,
  record: AnyRecord,
  named: { id?: string; name?: string },
): Promise<Account | string | undefined> {
  if (named.id) return accountWith(app.store, named.id) ?? 'search_records gives the account’s id';
  const meant = named.name ? await accountMeant(app, named.name) : undefined;
  return (
    meant ?? (named.name && accountIdOf(app.store, record) ? 'no account is called so: create it first, and give its companyId' : undefined)
  );
}

/** The id of the company that is meant by a name. Empty for none, and where several could be: a guess would write to the wrong account. */
export async function findCompany(app: App, name: string): Promise<string> {
  const [only = '', ...others] = await companiesNamed(app, name);
  return others.length ? '' : only;
}
