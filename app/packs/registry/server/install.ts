import type { App } from '#core/server/app.ts';
import { isTableName, newId, tableName } from '#core/shared/records.ts';
import { coreLayouts, recordPages } from '#book/record-page/server/door.ts';
import { customTypes } from '#book/records/server/door.ts';
import { isBuiltIn } from '#book/records/shared/built-in-types.ts';
import { capabilities, fields, type Capability, type TypeDefinition } from '#book/records/shared/type-definition.ts';
import { _ET_PRESETS } from '#book/records/shared/type-presets.ts';
import { slotsId, type SlotMap } from '#insight/dashboards/shared/slots.ts';
import type { Bundled, LeftOut, Pack, PackInstalled, PackType } from '../shared/pack.ts';
import { noteCapabilities } from './event-types.ts';
import { _vertSeed } from './example.ts';
import { extension, haveBundled, _vertSubset } from './plan.ts';
import { packs } from './door.ts';
import { _packPromptsSeed } from './prompts.ts';

/** Why a type of a pack can't be one of this install; empty when it can. */
function whyNot({ type }: PackType): string {
  if (!isTableName(type)) return 'its key is no name of a record type';
  return isBuiltIn(type) ? 'it comes with the app' : '';
}

export const noSuchTypes = 'None of those types are in this pack.';

/**
 * Adds what this install lacks: types, fields, cards, prompts, pages. Nothing that is there changes or goes. A choice that
 * names none of the pack's types throws `noSuchTypes`.
 */
export async function install(
  app: App,
  pack: Pack,
  { types: want, sample }: { types?: readonly string[]; sample?: boolean } = {},
): Promise<PackInstalled> {
  const chosen = _vertSubset(app, pack, want);
  if (!chosen) throw new Error(noSuchTypes);
  const missing = (chosen.bundled ?? []).filter((entry) => !haveBundled(app, entry));
  const bundled = await installTypes(app, '', missing.map(typeOf));
  const own = await installTypes(app, pack.id, chosen.types ?? []);
  await arrange(app, pack);
  await app.use(coreLayouts).apply();
  await _packPromptsSeed(app, pack);
  await noteCapabilities(app, chosen.types ?? []);
  const example = sample ? await _vertSeed(app, pack) : undefined;
  return {
    ok: true,
    pack: pack.id,
    label: pack.label ?? '',
    ...own,
    bundledCreated: bundled.created,
    ...(chosen.prunedLinks?.length && { prunedLinks: chosen.prunedLinks }),
    ...(example && { seeded: Object.values(example.counts).reduce((sum, count) => sum + count, 0) }),
  };
}

/**
 * A website's form or a seller's answers may write a record whose type was left out when its pack was installed, or was
 * deleted since. It brings its type along, or nobody would see it.
 */
export async function bringType(app: App, type: string): Promise<void> {
  const registry = app.use(customTypes).all();
  if (isBuiltIn(type) || registry.has(type)) return;
  const inUse = new Set([...registry.values()].map(({ vertical }) => vertical));
  const { VERTICAL_PACKS, getPack } = app.use(packs);
  const pack = [...VERTICAL_PACKS.keys()]
    .filter((id) => inUse.has(id))
    .map(getPack)
    .find((one) => one?.types?.some((shipped) => shipped.type === type));
  if (pack) await install(app, { ...pack, bundled: [], prompts: [], dashboard: {} }, { types: [type] });
}

/** What a type of the bundle is made of: the ready-made one of that key, where there is one. */
function typeOf({ type, label, icon }: Bundled): PackType {
  const ready = _ET_PRESETS.find((preset) => preset.type === type);
  return { type, labelSingular: label, ...ready, label, icon, fields: [...(ready?.fields ?? ['name'])] };
}

async function installTypes(
  app: App,
  packId: string,
  types: readonly PackType[],
): Promise<Pick<PackInstalled, 'created' | 'extended' | 'dropped'>> {
  const dropped = types.map((one): LeftOut => ({ type: one.type || '(no key)', why: whyNot(one) })).filter(({ why }) => why);
  const usable = types.filter((one) => !whyNot(one));
  const [created, extended]: [string[], string[]] = [[], []];
  if (!usable.length) return { created, extended, dropped };
  const createdAt = new Date(app.now()).toISOString();
  await app.use(customTypes).change((registry) => {
    for (const shipped of usable) {
      const { type, icon = 'grid' } = shipped;
      const known = registry.get(type);
      const hiddenFields = ['vertical', 'evBaked', ...(shipped.hiddenFields ?? [])];
      const next = extendedBy(known ?? { type, icon, createdAt, ...(packId && { vertical: packId, hiddenFields }) }, shipped);
      if (!next) continue;
      registry.set(type, next);
      (known ? extended : created).push(type);
    }
  });
  for (const type of created) app.store.ensureTable(tableName(type));
  return { created, extended, dropped };
}

/** The definition with what the pack adds to it; undefined when that is nothing. */
function extendedBy(known: TypeDefinition, shipped: PackType): TypeDefinition | undefined {
  const { type: _, fields: newFields, cards, fieldTypes, layout, caps } = extension(shipped, known);
  const newWords = caps.filter((word): word is Capability => (capabilities as readonly string[]).includes(word));
  const isPlace = shipped.isPlace && !known.isPlace;
  if (known.fields && ![newFields, cards, fieldTypes, newWords].some((added) => added.length) && !layout && !isPlace) return undefined;
  const { label, labelSingular, description = '', relatedCards = [], eventWords } = shipped;
  const newCards = relatedCards.filter(({ targetType }) => cards.includes(targetType));
  return {
    label,
    labelSingular,
    description,
    ...(eventWords && { eventWords: { ...eventWords } }),
    ...known,
    fields: fields([...(known.fields ?? []), ...newFields]),
    fieldTypes: { ...known.fieldTypes, ...Object.fromEntries(fieldTypes.map((field) => [field, shipped.fieldTypes![field]!])) },
    relatedCards: [...(known.relatedCards ?? []), ...newCards.map((card) => ({ id: newId('rc-'), ...card }))],
    capabilities: [...(known.capabilities ?? []), ...newWords],
    ...(isPlace && { isPlace }),
    ...(layout && { cardLayout: structuredClone(shipped.cardLayout!) }),
  };
}

/** Pages, columns and the dashboard as the pack has them, where nobody arranged any. */
async function arrange(app: App, { pageLayouts = {}, addedPages = {}, columns = {}, dashboard }: Pack): Promise<void> {
  const { store, use } = app;
  const registry = use(customTypes).all();
  for (const [type, layout] of Object.entries(pageLayouts)) if (registry.has(type)) await use(recordPages).arrange(type, layout);
  for (const [type, page] of Object.entries(addedPages)) await use(recordPages).addPage(type, page);
  const put = async (id: string, own: object): Promise<void> => {
    if (!store.get('entity_def', id)) await store.put('entity_def', { ...structuredClone(own), id }, { actor: 'system' });
  };
  for (const [type, config] of Object.entries(columns)) if (registry.has(type)) await put(`column-config:${type}`, config);
  // The brief stands there from the first day.
  const stored = store.get('entity_def', slotsId);
  const isArranged = Object.values((stored?.['slots'] ?? {}) as SlotMap).some((widget) => widget && widget.type !== 'brief');
  if (dashboard && Object.keys(dashboard).length && !isArranged)
    await store.put('entity_def', { ...stored, ...structuredClone(dashboard), id: slotsId }, { actor: 'system' });
}
