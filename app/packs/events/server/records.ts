/** Finds an event's record, whatever its type, and keeps what it says of people true. */
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName, tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import { _evStartHM, _evZoneOf, _zvParseHM, zoneWordIn } from '#outreach/sequences/shared/event-times.ts';
import { teammates } from '#team/sync/server/door.ts';
import { isKeyElsewhere } from '#zones/links/shared/page-links.ts';
import type { EventRecord } from '../shared/event.ts';
import { _evWindowMs, daysOf } from '#day/calendar/shared/event-clock.ts';
import { _evFieldKeysOf, _evTimeCompose, startFields } from '#day/calendar/shared/event-time.ts';
import type { FoundEvent } from './door.ts';

const [event, marketingEvent] = [tableName('event'), tableName('marketing_event')];

/** The tables that hold events, in the order in which they are looked through. */
export function eventTypes({ use }: App): TableName[] {
  const own = [...use(customTypes).all()].flatMap(([type, { capabilities }]) =>
    capabilities?.includes('event') && isTableName(type) ? [tableName(type)] : [],
  );
  return [...new Set([event, ...own, marketingEvent])];
}

export function _evTypeIsEventish(app: App, type: string): boolean {
  return eventTypes(app).some((one) => one === type.toLowerCase());
}

export function _evRecById(app: App, id: string): FoundEvent | null {
  for (const type of id ? eventTypes(app) : []) {
    const rec = app.store.get(type, id) as EventRecord | null;
    if (rec) return { rec, type };
  }
  return null;
}

export async function _evRecByTokenGlobal(app: App, token: string): Promise<FoundEvent | null> {
  for (const type of token ? eventTypes(app) : []) {
    const [rec] = (await app.store.find(type, { eventToken: token })) as EventRecord[];
    if (rec) return { rec, type };
  }
  return null;
}

/** Whether an event is this install's to write about: it has published the page, or made an event that has none. */
export const isOwnEvent = ({ loadConfig }: App, event: object): boolean => !isKeyElsewhere(event, loadConfig());

/** Whether the guests hear from a colleague, who published the page. One who has left writes to nobody. */
export function isHostedElsewhere({ loadConfig, use }: App, rec: EventRecord): boolean {
  return firstText(rec, 'eventUrl') !== '' && isKeyElsewhere(rec, loadConfig(), use(teammates).knownMembers());
}

/** Saved events once held their day and hour in `startsAt`, which the event's clock doesn't read. */
function hoursMoved(row: AnyRecord): object {
  const startsAt = firstText(row, 'startsAt');
  if (!/^\d{4}-\d\d-\d\d/.test(startsAt)) return {};
  const [start, keys] = [startFields(row, startsAt), _evFieldKeysOf(row)];
  return {
    ...(!firstText(row, keys.date) && { [keys.date]: start[keys.date] }),
    ...(!_evStartHM(row) && start[keys.time] && { [keys.time]: start[keys.time] }),
    startsAt: undefined,
  };
}

/** Saved events once had a table of their own. */
export async function _eventsUnifyMigrate({ store, log, use, saveConfig }: App): Promise<void> {
  let moved = 0;
  try {
    // The user may have made a type of this name.
    for (const row of use(customTypes).all().has(event) ? [] : await store.find(event)) {
      const text = (field: string): string => firstText(row, field);
      const missing = {
        ...hoursMoved(row),
        ...(!text('location') && text('venue') && { location: text('venue') }),
        ...(!text('event_type') && { event_type: 'announcement' }),
      };
      if (!store.get(marketingEvent, row.id)) await store.put(marketingEvent, { ...row, ...missing }, { actor: 'system' });
      await store.remove(event, row.id, { actor: 'system', reason: 'moved to the events' });
      moved += 1;
    }
    if (moved)
      await saveConfig(({ eventRooms = [] }) => ({
        eventRooms: eventRooms.map((room) => (room.eventType === event ? { ...room, eventType: marketingEvent } : room)),
      }));
    for (const row of await store.find(marketingEvent)) {
      const moves = hoursMoved(row);
      if (Object.keys(moves).length) await store.patch(marketingEvent, row.id, moves, { actor: 'system' });
    }
  } catch (error) {
    log(`[events] unify migration failed: ${reasonOf(error)}`);
  }
  if (moved) log(`[events] unified: moved ${moved} repository event(s) into marketing_event`);
}

interface Healed {
  changed: boolean;
  /** The records in which people live on after a merge, by their old ids. */
  aliases: { [id: string]: string };
  dropped: string[];
}

/** The name under which a person was last known who is no longer on file. */
function deadName({ store }: App, personId: string): string {
  const rows = store.rawAll<{ data: string }>(`SELECT data FROM audit_log WHERE data LIKE ? ESCAPE '\\' ORDER BY rowid DESC LIMIT 40`, [
    `%"entityId":"${personId.replace(/[\\%_]/g, String.raw`\$&`)}"%`,
  ]);
  const entries = rows.map(({ data }) => JSON.parse(data) as { entityId?: string; entityName?: string; entityType?: string });
  const found = entries.find(
    ({ entityId, entityName, entityType = '' }) => entityId === personId && entityName && /^(contact|partner)$/.test(entityType),
  );
  return found?.entityName ?? '';
}

/** What becomes of the roles of people who are on file no more: the linked person of the same name has them now, else nobody. */
function _evHealTeam(
  given: { [personId: string]: string },
  isGone: (personId: string) => boolean,
  heirOf: (personId: string) => string | undefined,
): Healed & { teamRoles: { [personId: string]: string } } {
  const lost = Object.keys(given).filter(isGone);
  const heirs = lost.map((person) => [person, heirOf(person)] as const);
  const moved = heirs.flatMap(([person, heir]) => (heir ? [[person, heir] as const] : []));
  const kept = Object.entries(given).filter(([person]) => !lost.includes(person));
  return {
    changed: lost.length > 0,
    aliases: Object.fromEntries(moved),
    dropped: heirs.flatMap(([person, heir]) => (heir ? [] : [person])),
    teamRoles: Object.fromEntries([...moved.map(([person, heir]) => [heir, given[person] ?? ''] as const), ...kept]),
  };
}

/** Mends the team of an event after people were merged or deleted. */
export async function _evHeal(app: App, { id }: { id: string }, type: TableName): Promise<Healed | null> {
  const { store, log } = app;
  try {
    const nameOf = (person: string): string => {
      const kind = (['contact', 'partner'] as const).find((one) => store.get(tableName(one), person));
      return kind ? displayName(kind, store.get(tableName(kind), person)!) : '';
    };
    const linked = store.getLinked(id).filter((one) => nameOf(one));
    const given = (store.get(type, id) as EventRecord | null)?.teamRoles ?? {};
    const isGone = (person: string): boolean => !store.get('contact', person) && !store.get(tableName('partner'), person);
    const { teamRoles, ...healed } = _evHealTeam(given, isGone, (person) => {
      const name = comparable(deadName(app, person));
      return name ? linked.find((one) => comparable(nameOf(one)) === name) : undefined;
    });
    if (!healed.changed) return healed;
    await store.patch(type, id, { teamRoles } as object, { actor: 'system' });
    const [moved, dropped] = [Object.keys(healed.aliases).length, healed.dropped.length];
    log(`[events] team of ${id}: ${moved} id(s) moved to current records, ${dropped} dropped`);
    return healed;
  } catch (error) {
    log(`[events] team heal ${id}: ${reasonOf(error)}`);
    return null;
  }
}

/** The field in which a type keeps its day under a name of its own. */
const ownDay = ({ fields = [], fieldTypes = {} }: TypeDefinition): string | undefined =>
  fields.find((field) => fieldTypes[field] === 'date' && !['date', 'when', 'start_date', 'startDate'].includes(field));

const ends = ['startTime', 'endTime'] as const;

function clockTime(written: string): string {
  const { hour, minute } = _zvParseHM(written) ?? {};
  return hour === undefined ? '' : `${String(hour).padStart(2, '0')}:${String(minute).padStart(2, '0')}`;
}

/** The hours that an event keeps in two fields, as one text. */
function hoursOf(record: AnyRecord): string {
  const written = ends.map((field) => firstText(record, field));
  if (!written[0]) return '';
  return written
    .map((time) => _evTimeCompose(clockTime(time), null) || time)
    .filter(Boolean)
    .join(' – ');
}

/** In place: where an event keeps its day or its hours twice, the one that nobody changed follows the other. */
export function keepTimesInStep(record: AnyRecord, previous: AnyRecord, definition: TypeDefinition): void {
  const changed = (field: string): boolean => firstText(record, field) !== firstText(previous, field);
  const own = ownDay(definition);
  if (own && changed('date') && !changed(own) && firstText(record, 'date')) record[own] = record['date'];
  if (!firstText(record, 'time') || !(firstText(record, 'startTime') || changed('startTime'))) return;
  if (changed('time')) {
    const parts = firstText(record, 'time').split(/\s*[-–—]\s*/);
    for (const [at, field] of ends.entries()) if (!changed(field) && clockTime(parts[at] ?? '')) record[field] = clockTime(parts[at]!);
  } else if (ends.some(changed)) record['time'] = hoursOf(record);
}

/** An end in the form in which it was written, moved by so many milliseconds. */
function moved(written: string, byMs: number): string {
  const at = new Date(/T/.test(written) ? written : `${written}T12:00`);
  if (Number.isNaN(at.getTime())) return written;
  at.setTime(at.getTime() + byMs);
  if (/Z|[+-]\d\d:?\d\d$/.test(written.slice(10))) return at.toISOString();
  return `${localDay(at)}T${at.toTimeString()}`.slice(0, written.length);
}

/** In place: a saved event keeps its place under several names, and its end as a moment or a day. What nobody changed follows the other. */
export function keepFactsInStep(record: AnyRecord, previous: AnyRecord): void {
  const changed = (field: string): boolean => firstText(record, field) !== firstText(previous, field);
  const [place, venue] = ['location', 'venue'] as const;
  const address = firstText(previous, 'address');
  if (address && firstText(previous, place) === address && changed('address') && !changed(place)) record[place] = record['address'];
  if (firstText(previous, place) === firstText(previous, venue) && changed(place) !== changed(venue)) {
    const from = changed(place) ? place : venue;
    if (firstText(previous, venue)) record[from === place ? venue : place] = record[from];
  }
  const [before, now] = [previous, record].map((event) => _evWindowMs(event).startsAt) as [number, number];
  const end = firstText(record, 'endsAt');
  const [hadHour, hasHour] = [previous, record].map((event) => Boolean(_evStartHM(event)));
  // An hour that is given for the first time, or taken away, moves nothing.
  if (end && before && now && before !== now && hadHour === hasHour && !changed('endsAt')) record['endsAt'] = moved(end, now - before);
  const [were, are] = [daysOf(previous), daysOf(record)];
  if (were && are && were.last > were.first && were.first !== are.first && !changed('endDate'))
    record['endDate'] = moved(firstText(record, 'endDate'), Date.parse(are.first) - Date.parse(were.first));
}

/**
 * In place: a time that names no zone is meant on the clock of the computer where it was written, and stays on it when that one
 * travels or a colleague elsewhere reads it. One that names another zone than before has left the old one.
 */
export function keepZone(record: AnyRecord, previous: AnyRecord | undefined): void {
  const written = (event: AnyRecord | undefined): string => firstText(event ?? {}, _evFieldKeysOf(record).time);
  const [time, before] = [written(record), written(previous)];
  const isChosen = firstText(record, 'timeZone') !== firstText(previous ?? {}, 'timeZone');
  if (time === before && !isChosen) return;
  if (previous && !isChosen && zoneWordIn(time) && zoneWordIn(time) !== zoneWordIn(before)) record['timeZone'] = '';
  if (_evStartHM(record) && !_evZoneOf(record)) record['timeZone'] = Intl.DateTimeFormat().resolvedOptions().timeZone;
}

/** Gives a record whose type has names of its own for its day and place the ones that are read everywhere. */
export function bakeEvent(record: AnyRecord, definition: TypeDefinition): AnyRecord {
  const own = ownDay(definition);
  const date = own ? firstText(record, own) : '';
  // A home's listing is named after its address, with a word that means nothing to guests.
  const place = firstText(record, 'location', 'venue', 'address', 'listing', 'property').replace(/ — Listing$/, '');
  const isApart = !firstText(record, 'time') && ends.every((field) => firstText(record, field));
  return {
    ...record,
    ...(isApart && { time: hoursOf(record) }),
    ...(date && { date }),
    ...(place && !record['location'] && { location: place }),
    evBaked: true,
  };
}
