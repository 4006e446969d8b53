import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { type AnyRecord, isTableName, tableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { capabilities, type Capability, type TypeDefinition } from '#book/records/shared/type-definition.ts';
import type { PackType } from '../shared/pack.ts';
import { eventTypes, packs, type EventTypes } from './door.ts';

const isEvent = ({ capabilities: has = [] }: { capabilities?: readonly string[] }): boolean => has.includes('event');

export function makeEventTypes({ use }: App): EventTypes {
  const types = new Set<string>();
  return {
    ZV_EVENT_CAP_TYPES: types,
    _evCapRefresh() {
      const now = [...use(customTypes).all()].filter(([, definition]) => isEvent(definition)).map(([type]) => type);
      types.clear();
      for (const type of now) types.add(type);
      return types;
    },
    _evCapDef(given) {
      const type = given.trim();
      const definition = type && type !== 'event' ? use(customTypes).all().get(type) : undefined;
      if (!definition || !isEvent(definition)) return undefined;
      types.add(type);
      return definition;
    },
  };
}

const givenKey = (type: string, word: string): string => `${type}:${word}`;

/** Notes what packs gave their types, so that what the user takes off one stays off. */
export async function noteCapabilities({ loadConfig, saveConfig }: App, types: readonly PackType[]): Promise<void> {
  const given = new Set(loadConfig().packCapabilitiesGiven);
  const keys = types.flatMap(({ type, capabilities: words = [] }) => words.map((word) => givenKey(type, word)));
  if (keys.every((key) => given.has(key))) return;
  await saveConfig(({ packCapabilitiesGiven = [] }) => ({ packCapabilitiesGiven: [...new Set([...packCapabilitiesGiven, ...keys])] }));
}

/** Brings the types that packs installed up to the capabilities and words that these have gained. Gives the number of changes. */
export async function _vertCapsSync(app: App): Promise<number> {
  const { use, log } = app;
  const registry = use(customTypes).all();
  const given = new Set(app.loadConfig().packCapabilitiesGiven);
  const owned: PackType[] = [];
  const changed = new Map<string, object>();
  let changes = 0;
  for (const pack of use(packs).VERTICAL_PACKS.values()) {
    for (const shipped of pack.types ?? []) {
      const { type, capabilities: words = [], eventWords } = shipped;
      const known = registry.get(type);
      if (known?.vertical !== pack.id) continue;
      owned.push(shipped);
      const has: readonly string[] = known.capabilities ?? [];
      const isNew = (word: string): boolean => !has.includes(word) && !given.has(givenKey(type, word));
      const gained = words.filter((word): word is Capability => isNew(word) && (capabilities as readonly string[]).includes(word));
      const toldNew = Object.keys(eventWords ?? {}).some((word) => !Object.hasOwn(known.eventWords ?? {}, word));
      changes += Number(gained.length > 0) + Number(toldNew);
      if (!gained.length && !toldNew) continue;
      changed.set(type, {
        ...(gained.length && { capabilities: [...has, ...gained] }),
        ...(toldNew && { eventWords: { ...eventWords, ...known.eventWords } }),
      });
    }
  }
  if (changes)
    await use(customTypes).change((types) => {
      for (const [type, gained] of changed) if (types.has(type)) types.set(type, { ...types.get(type)!, ...gained });
    });
  await noteCapabilities(app, owned);
  if (!changes) return 0;
  log(`[vertical] ${changes} type(s) gained a capability their pack added`);
  return changes;
}

export async function _evHomeSweep(app: App): Promise<number> {
  await _vertCapsSync(app);
  return bakeEvents(app);
}

/** Gives the records of types that became events later what those read who show events; each once. */
export async function bakeEvents(app: App): Promise<number> {
  const { store, use, log } = app;
  const [bake] = app.gather('bakeEvent');
  const { _evCapDef, _evCapRefresh } = use(eventTypes);
  let baked = 0;
  try {
    for (const type of bake ? _evCapRefresh() : []) {
      const definition = _evCapDef(type);
      if (!bake || !definition || !isTableName(type)) continue;
      const table = tableName(type);
      const waiting = (await store.findLiteSoon(table, ['evBaked'])).filter(({ evBaked }) => !evBaked);
      for (const { id } of waiting) {
        const record = store.get(table, id);
        if (!record) continue;
        await store.put(table, bake(record, definition, app), { actor: 'system' });
        baked += 1;
      }
    }
  } catch (error) {
    log(`[event] ${error instanceof Error ? error.message : String(error)}`);
  }
  if (baked) log(`[event] ${baked} record(s) baked for the event readers`);
  return baked;
}

/** A type may become an event long after the start, by a renewal of its pack or in its settings. */
export async function followNewEvents(app: App, { table, record, previous }: Write): Promise<void> {
  if (table !== 'entity_def' || !record['types']) return;
  const eventsOf = (row?: AnyRecord): string[] =>
    Object.entries((row?.['types'] ?? {}) as { [type: string]: TypeDefinition }).flatMap(([type, one]) => (isEvent(one) ? type : []));
  const before = new Set(eventsOf(previous));
  if (eventsOf(record).some((type) => !before.has(type))) await bakeEvents(app);
}
