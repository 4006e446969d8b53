import { companies } from '#book/companies/server/door.ts';
import { managersIn } from '#book/companies/shared/own-team.ts';
import { isJoined, joined } from '#book/companies/shared/joined.ts';
import { isOptedOut, isOutOfReachAt, isUndeliverable, liftsOptOut } from '#book/contacts/shared/contact-status.ts';
import { deals } from '#book/deals/server/door.ts';
import { listedCloseDay } from '#book/deals/shared/stages.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { stageOf } from '#book/crm-sync/shared/plan.ts';
import { inOrder } from '#core/shared/header-addresses.ts';
import { newId, type AnyRecord, type Table, type TableName } from '#core/shared/records.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { lacks } from '#book/records/shared/first-text.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { withoutOtherAddress } from '#book/records/shared/one-address.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { tagsIn, uniqueTags } from '#book/records/shared/tags.ts';
import { isStatusName, stageAbroad } from '../../shared/column-names.ts';
import type { ImportItem, ImportSummary } from '../../shared/import-log.ts';
import { withAddresses } from '../../shared/people-rows.ts';
import type { GivenRows, Row, Taken } from '../door.ts';
import { mergedIds } from '../merged-ids.ts';
import { joinById, linksIn, withLinkedCompany } from './join-by-id.ts';
import { makeFinder, withRow, type Match } from './find-record.ts';

/** What the rows of one record say together. */
interface Gathered {
  id: string;
  /** Set for a record that is on file. */
  match?: Match;
  fields: Row;
  rows: number;
}

/**
 * Writes the rows of a file as records. A row whose record is on file changes it where it says something else. Each
 * record is written once, whatever number of rows it has, so that the same file changes nothing when it comes again.
 */
export async function takeRows(app: App, sent: GivenRows, wrote: (rows: number) => void = () => {}): Promise<Taken> {
  const given = { ...sent, rows: await inOwnForm(app, sent) };
  const { type, rows } = given;
  const items: ImportItem[] = [];
  const summary: ImportSummary = { created: 0, updated: 0, duplicate: 0, failed: 0, total: rows.length };
  const { ids, records } = await gather(app, given);
  const companyOf = (id: string): string => comparable((app.store.get(type, id) as Fields | null)?.['company']);
  const moved: string[] = [];
  let done = 0;
  for (const gathered of records) {
    const before = isJoined(type) && gathered.match && companyOf(gathered.id);
    const item = await write(app, given, gathered);
    if (typeof before === 'string' && before !== companyOf(gathered.id)) moved.push(gathered.id);
    items.push(item);
    summary[item.outcome] += 1;
    const { name = '' } = item;
    const others = gathered.rows - 1;
    if (others) items.push({ outcome: 'duplicate', entityType: type, name, matchedId: gathered.id, matchedName: name, via: 'another row' });
    summary.duplicate += others;
    wrote((done += gathered.rows));
    const due = pause();
    if (due) await due;
  }
  if (isJoined(type) && moved.length) await app.use(companies).moveToNamed(type, moved);
  await joinOthers(app, type, ids, rows);
  return { summary, items, ids };
}

/** What the rows say as the records of their type say it. */
async function inOwnForm(app: App, { type, rows }: GivenRows): Promise<readonly Row[]> {
  const shape = Object.hasOwn(shapes, type) ? shapes[type]! : (row: Row) => row;
  const shaped = rows.map((row) => shape(withOwnerInOrder(row)));
  return withLinkedCompany(app, type, withStayingIds(app, type, shaped));
}

/** A row of a record that was merged here is one of the record that stays. */
function withStayingIds({ store }: App, type: Table, rows: readonly Row[]): readonly Row[] {
  return (['hubspotId', 'pipelineCrmId'] as const).reduce((known, field) => {
    const merged = known.some((row) => row[field]) ? mergedIds(store, field, type) : undefined;
    return merged?.size ? known.map((row) => ({ ...row, ...(row[field] && { [field]: merged.get(row[field]) ?? row[field] }) })) : known;
  }, rows);
}

/** People and deals may have come before their accounts, or after them, and deals before their people. */
async function joinOthers(app: App, type: Table, ids: readonly string[], rows: readonly Row[]): Promise<void> {
  const { joinNamed } = app.use(companies);
  const columns = linksIn(rows);
  if (isJoined(type)) {
    await joinNamed(type, ids);
    await joinById(app, columns, type, ids);
  }
  if (type === 'company' || type === 'partner') for (const one of joined) await joinNamed(one);
  if (type === 'company') for (const one of joined) await joinById(app, columns, one);
  if (type === 'opportunity') await app.use(deals).joinPeople(ids);
  else if (type === 'contact' || type === 'company') await app.use(deals).joinPeople();
}

/** Some systems leave a deal in its last stage, and say by a status of its own that it was won or lost. */
const endedIn = (row: Row): string | undefined =>
  Object.entries(row).find(([field, value]) => isStatusName(field) && /^Closed (?:Won|Lost)$/.test(stageOf(stageAbroad(value))))?.[1];

/**
 * A stage is written as the app writes it, whatever other systems call it; they also name people as `Ann Lee (ann@harlow.example); Ben Orr`.
 * Products are known by their names: the ids are those of the computer that the list is from.
 */
function withDealWords({ productIds: _ids, ...row }: Row): Row {
  const [, contactName = '', contactEmail = ''] = /^([^(<;]+?) *[(<]([^\s()<>]+@[^\s()<>]+)[)>]/.exec(row['contactName'] ?? '') ?? [];
  const stage = endedIn(row) ?? row['stage'];
  return { ...row, ...(stage && { stage: stageOf(stageAbroad(stage)) }), ...(contactEmail && { contactName, contactEmail }) };
}

const owners = ['accountOwner', 'owner', 'nam'] as const;

/** Lists write a seller as "Müller, Peter", who is Peter Müller here and finds by that name what is his. */
function withOwnerInOrder(row: Row): Row {
  const inFileOrder = owners.filter((field) => row[field]?.includes(',') && managersIn(row[field]).length === 1);
  return inFileOrder.length ? { ...row, ...Object.fromEntries(inFileOrder.map((field) => [field, inOrder(row[field]!)])) } : row;
}

const shapes: { readonly [type: string]: (row: Row) => Row } = {
  contact: (row) => withNameParts(withWholeName(withAddresses(row))),
  lead: (row) => withNameInOrder(withWholeName(withAddresses(row))),
  opportunity: withDealWords,
};

/** Lists have the whole name of a person in one column, or call one half of it "Name" beside the other. */
function withWholeName(row: Row): Row {
  const { name = '', firstName = '', lastName = '' } = row;
  const words = (text: string): string => ` ${comparable(text.replaceAll(',', ' '))} `;
  if (!name || Boolean(firstName) === Boolean(lastName) || words(name).includes(words(firstName || lastName))) return row;
  return firstName ? { ...row, lastName: name, name: `${firstName} ${name}` } : { ...row, firstName: name, name: `${name} ${lastName}` };
}

/** A contact has its name in two parts. */
function withNameParts(row: Row): Row {
  const { name = '', firstName, lastName } = row;
  if (!name || (firstName && lastName)) return row;
  if (lastName && name.endsWith(` ${lastName}`)) return { ...row, firstName: name.slice(0, -lastName.length).trim() };
  const { first, last } = splitName(name);
  return last ? { ...row, firstName: first, lastName: last } : row;
}

/** A lead has it in one: "Park, Zoe" is Zoe Park there. */
function withNameInOrder(row: Row): Row {
  const { first, last } = splitName(row['name'] ?? '');
  return last ? { ...row, name: `${first} ${last}` } : row;
}

/** Finds the record of each row; of the rows of one record the later ones count, but its key stays as it came first. */
async function gather(app: App, { type, matchKey, rows }: GivenRows): Promise<{ ids: string[]; records: Iterable<Gathered> }> {
  const ids: string[] = [];
  const shaped: Fields[] = [];
  await eachInSteps(rows, (row) => {
    const { id: _, ...fields } = app.store.shape(type, row);
    shaped.push(fields);
  });
  const finder = await makeFinder(app, type, matchKey, shaped);
  const gathered = new Map<string, Gathered>();
  await eachInSteps(rows.entries(), ([at, row]) => {
    const match = finder.find(shaped[at]!);
    const id = match?.id ?? newId(`${type.charAt(0).toUpperCase()}${type.slice(1, 4)}-`, 8);
    const known = gathered.get(id);
    finder.add(id, shaped[at]!);
    ids.push(id);
    const tags = [known?.fields['tags'], row['tags']].filter(Boolean).join(', ');
    if (known)
      gathered.set(id, { ...known, fields: { ...withRow(known.fields, row, matchKey), ...(tags && { tags }) }, rows: known.rows + 1 });
    else gathered.set(id, { id, fields: row, rows: 1, ...(match && { match }) });
  });
  return { ids, records: gathered.values() };
}

function missing(record: Fields, fields: Row): Row {
  return Object.fromEntries(Object.entries(withoutOtherAddress(record, fields)).filter(([field]) => lacks(record, field)));
}

/** Lists show the day on which a deal closed as its close date. A list that comes back says nothing new by that, and the planned day stays. */
function isListedClose(store: App['store'], stored: object, { closeDate }: Row): boolean {
  return Boolean(closeDate) && store.shape('opportunity', { closeDate }).closeDate === listedCloseDay(stored);
}

/** A list that calls somebody new knows nothing of mail that came back from the address that it gives too. */
const stillComesBack = (stored: object, { email, status }: Fields): boolean =>
  isUndeliverable(stored) && isOutOfReachAt(stored, email) && !isOptedOut(String(status ?? ''));

/** Automations that fire for new records count as fired: nobody welcomes a thousand people at once. */
const fired: Fields = { _autoCFired: ['*'] };

/** What a row changes of a record on file. */
function newsFor(app: App, { type, onFile = 'update' }: GivenRows, stored: AnyRecord, row: Row): Row {
  if (onFile === 'keep') return {};
  const own = app.gather('ownOfRow').reduce((said, ownOf) => ownOf(type, stored, said, app), row);
  const news = onFile === 'fill' ? missing(stored, own) : { ...own };
  if (type === 'contact' || type === 'lead') {
    for (const field of liftsOptOut(stored, news)) delete news[field];
    if (stillComesBack(stored, news)) delete news['status'];
  }
  if (type === 'opportunity' && isListedClose(app.store, stored, news)) delete news['closeDate'];
  return news;
}

async function write(app: App, given: GivenRows, { id, match, fields }: Gathered): Promise<ImportItem> {
  const { store } = app;
  const { matchKey, source } = given;
  const type = given.type as TableName;
  const stored = match && (store.get(type, id) as AnyRecord | null);
  const said = stored ? newsFor(app, given, stored, fields) : fields;
  const record: AnyRecord = stored ? withRow(stored, said, matchKey) : { ...(source && { source }), ...said, ...fired, id };
  if (said['tags']) record['tags'] = uniqueTags([...tagsIn(stored?.['tags']), ...tagsIn(said['tags'])]);
  // Whom the user's own list or CRM has, nobody needs to review any more.
  delete record['_pendingConfirm'];
  const item = { entityType: type, name: displayName(type, record) };
  try {
    const written = await store.put(type, record, { reason: 'import', onlyChanges: true });
    if (!stored) return { ...item, outcome: 'created', id };
    if (written.updatedAt !== stored.updatedAt) return { ...item, outcome: 'updated', id };
    return { ...item, outcome: 'duplicate', matchedId: id, matchedName: displayName(type, stored), via: match.via };
  } catch (error) {
    return { ...item, outcome: 'failed', error: (error as Error).message };
  }
}
