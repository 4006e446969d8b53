import type { App } from '#core/server/app.ts';
import { tableName } from '#core/shared/records.ts';
import { coreLayouts, recordPages } from '#book/record-page/server/door.ts';
import { CORE_LAYOUTS } from '#book/record-page/shared/core-layouts-data.ts';
import type { TypeDefinition } from '../../shared/type-definition.ts';
import { _ET_PRESETS } from '../../shared/type-presets.ts';
import type { PageDefault } from '../../shared/type-routes.ts';
import { customTypes } from '../door.ts';
import { defineType } from './define-type.ts';

export const pageDefaultId = 'entity-page-default';

/** What the page of a new type's records starts with, once somebody chose. */
export function pageDefaultOf({ store }: App): PageDefault | null {
  const { pageCards, ccCards, relatedCards } = (store.get('entity_def', pageDefaultId) ?? {}) as Partial<PageDefault>;
  return pageCards && ccCards && relatedCards ? { pageCards, ccCards, relatedCards } : null;
}

/** Lists and events come with a page of their own; others start with what the user chose for all new types. */
export async function startPage(
  app: App,
  { type, capabilities = [] }: TypeDefinition,
  usual: PageDefault | null,
  ccCards: readonly string[] = usual?.ccCards ?? [],
): Promise<void> {
  await app.use(coreLayouts).apply();
  if (Object.hasOwn(CORE_LAYOUTS.pageLayouts, type) || (!usual && !ccCards.length)) return;
  const own = capabilities.filter((word) => word !== 'event');
  await app.use(recordPages).startWith(type, [...(usual?.pageCards ?? own), ...ccCards]);
}

/** A type's definition; that of the preset where the app itself writes such records and nobody switched the type on yet. */
export function definitionOf(app: App, type: string): TypeDefinition | undefined {
  const preset = _ET_PRESETS.find((one) => one.type === type);
  const known = app.use(customTypes);
  if (!preset || known.all().has(type) || !known._svTypeKnown(type)) return known.all().get(type);
  const relatedCards = pageDefaultOf(app)?.relatedCards;
  return defineType({ ...preset, relatedCards, fields: [...preset.fields] }, undefined, new Date(app.now()).toISOString());
}

/** Changes a definition in one turn; null for a type that there isn't. */
export async function changeType(app: App, type: string, edit: (stored: TypeDefinition) => TypeDefinition): Promise<TypeDefinition | null> {
  const stored = definitionOf(app, type);
  if (!stored) return null;
  let changed: TypeDefinition | null = null;
  await app.use(customTypes).change((types) => types.set(type, (changed = edit(types.get(type) ?? stored))));
  return changed;
}

/**
 * Mail is filed under partners, and events come from their wizard, before anybody switches these types on. The first
 * record does, as "+ New" does, so that all who ask for the types know of it.
 */
export async function switchOn(app: App, type: string): Promise<void> {
  if (app.use(customTypes).all().has(type)) return;
  const made = await changeType(app, type, (ready) => ready);
  if (made) await startPage(app, made, pageDefaultOf(app));
}

/** Records that an older version of the app has left without a type. */
export async function switchOnUsed(app: App): Promise<void> {
  for (const { type } of _ET_PRESETS) if (app.store.count(tableName(type))) await switchOn(app, type);
}
