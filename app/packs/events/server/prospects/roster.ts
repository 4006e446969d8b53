/** The event's own list of those whom it means to invite, and what fills it. */
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { lists } from '#book/lists/server/door.ts';
import type { Wanted } from '#book/lists/shared/member-routes.ts';
import { anyRecords } from '#book/records/server/door.ts';
import { comparable, comparableName } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { nameIndex, type Names } from '#book/search/server/door.ts';
import type { EventRecord } from '../../shared/event.ts';
import type { ToFind } from '../../shared/prospects.ts';
import type { FoundEvent } from '../door.ts';
import { _evRecById } from '../records.ts';

declare module '../../shared/event.ts' {
  interface EventRecord {
    /** Who was taken off: only the user's own hand brings them back. */
    _prospectsRemoved?: string[];
    /** Those of them whom a colleague took off. */
    _offByColleague?: string[];
    /** The keys of those on its lists who are to be found no longer. */
    _wantedGone?: string[];
  }
}

export const gone = 'This event is not on file any more.';

export interface RosterChange {
  add?: readonly string[];
  remove?: readonly string[];
  /** Leaves out whoever was taken off: a list or a search brings nobody back. */
  unlessRemoved?: boolean;
}

/** Changes the list as it stands at this moment, in one write; null for an event that is gone. */
export async function changeRoster(
  app: App,
  recordId: string,
  { add = [], remove = [], unlessRemoved = false }: RosterChange,
): Promise<{ added: number; total: number } | null> {
  const found = _evRecById(app, recordId);
  if (!found) return null;
  const { eventProspects = [], _prospectsRemoved = [] } = found.rec;
  const [off, before] = [new Set(remove), new Set(eventProspects)];
  const barred = new Set(unlessRemoved ? _prospectsRemoved : []);
  const known = new Set(app.store.findLiteIds('contact', [], [...new Set(add)]).map(({ id }) => id));
  const added = [...new Set(add)].filter((id) => known.has(id) && !before.has(id) && !off.has(id) && !barred.has(id));
  const prospects = [...eventProspects.filter((id) => !off.has(id)), ...added];
  if (added.length || remove.length) {
    const removed = [...new Set([..._prospectsRemoved, ...remove])];
    const fields: Partial<EventRecord> = { eventProspects: prospects, ...(remove.length > 0 && { _prospectsRemoved: removed }) };
    await app.store.patch(found.type, recordId, fields as Partial<AnyRecord>);
  }
  return { added: added.length, total: prospects.length };
}

/** A colleague's additions join the user's own; whom the user took off stays off. */
export function withColleagues(own: unknown, theirs: unknown, _since: number, { _prospectsRemoved = [] }: EventRecord): string[] {
  const [here, there] = [own, theirs].map((list) => (Array.isArray(list) ? (list as string[]) : [])) as [string[], string[]];
  return [...new Set([...here, ...there.filter((id) => !_prospectsRemoved.includes(id))])];
}

/** In place: whom a colleague took off may still be on a linked list, or have an invite in this install's queue. */
export function keepRemoved(record: EventRecord, before: EventRecord): void {
  const { eventProspects = [], _prospectsRemoved = [], _offByColleague = [] } = before;
  const now = new Set(record.eventProspects);
  const off = eventProspects.filter((id) => !now.has(id));
  if (!off.length) return;
  record._prospectsRemoved = [...new Set([..._prospectsRemoved, ...off])];
  // Who was invited before the whole list was cleared stays so.
  const isCleared = !now.size && off.length > 1;
  if (!isCleared) record._offByColleague = [...new Set([..._offByColleague, ...off])];
}

/** Those whom a colleague took off the list, and nobody has put back. */
export const takenOff = ({ eventProspects = [], _offByColleague = [] }: EventRecord): string[] =>
  _offByColleague.filter((id) => !eventProspects.includes(id));

export interface LinkedList {
  id: string;
  name: string;
  type: string;
}
export function listsOf(app: App, eventId: string): LinkedList[] {
  const types = new Set<string>(app.use(lists)._listTypes());
  const linked = [...app.use(anyRecords).find(app.store.getLinked(eventId)).values()];
  return linked.flatMap(({ type, record }) =>
    types.has(type) ? [{ id: record.id, type, name: firstText(record, 'name', 'ListName', 'title') || 'Untitled list' }] : [],
  );
}

/** Brings in who came onto the linked lists since; writes nothing where nobody did. */
export async function takeFromLists(app: App, { rec }: FoundEvent, linked: readonly LinkedList[]): Promise<EventRecord> {
  const known = new Set([...(rec.eventProspects ?? []), ...(rec._prospectsRemoved ?? [])]);
  const fresh: string[] = [];
  for (const { id } of linked) for (const member of await app.use(lists).memberIds(id)) if (!known.has(member)) fresh.push(member);
  if (fresh.length) await changeRoster(app, rec.id, { add: fresh, unlessRemoved: true });
  return _evRecById(app, rec.id)?.rec ?? rec;
}

/** The contact that somebody who is to be found seems to be: by address, else by name at the same company. */
function matchOf({ store }: App, names: Names, { name, email = '', company = '' }: Wanted): ToFind['match'] {
  const isContact = ({ type }: { type: string }): boolean => type === 'contact';
  const called = withoutTitle(name);
  const named = names.mentionedIn(called).find((one) => comparable(one.text) === comparable(called));
  const found = (email && names.withAddress(email).find(isContact)) || named?.records.filter(isContact);
  for (const { id } of [found ?? []].flat()) {
    const contact = store.get('contact', id);
    const theirs =
      contact && (firstText(contact, 'company') || firstText(store.get('company', contact.companyId ?? '') ?? {}, 'companyName'));
    if (contact && (!company || !theirs || comparableName(theirs) === comparableName(company)))
      return { id, name: displayName('contact', contact) };
  }
  return undefined;
}

/** Those on the linked lists who are not on file, less those who were waved off or are prospects by now. */
export async function toFind(app: App, rec: EventRecord, linked: readonly LinkedList[]): Promise<ToFind[]> {
  const [dropped, prospects] = [new Set(rec._wantedGone), new Set(rec.eventProspects)];
  const wanted = new Map(linked.flatMap(({ id }) => app.use(lists).wantedOn(id)).map((one) => [one.key, one]));
  const names = wanted.size ? await app.use(nameIndex)() : undefined;
  const rows: ToFind[] = [];
  for (const one of wanted.values()) {
    const due = pause();
    if (due) await due;
    const match = dropped.has(one.key) ? undefined : matchOf(app, names!, one);
    if (dropped.has(one.key) || (match && prospects.has(match.id))) continue;
    const { key, name, jobTitle = '', company = '' } = one;
    rows.push({ key, name, jobTitle, company, city: '', state: '', ...(match && { match }) });
  }
  return rows;
}
