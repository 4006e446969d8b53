import type { App } from '#core/server/app.ts';
import { customTypes } from '#book/records/server/door.ts';
import { isRefType } from '#book/records/shared/ref-routes.ts';
import { isBuiltIn } from '#book/records/shared/built-in-types.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import { listTypeAmong } from '#book/lists/shared/list-type.ts';
import type { Bundled, Extension, Pack, PackInstalled, PackPlan, PackType } from '../shared/pack.ts';

/**
 * What a pack's type would add to the one that is here; nothing that is there changes or goes. What the user took off, or
 * calls something else by now, doesn't come back.
 */
export function extension(shipped: PackType, known: TypeDefinition): Extension {
  const { type, fields = [], relatedCards = [], fieldTypes = {}, capabilities = [], cardLayout } = shipped;
  const { renames = [], removedFields = [], plainFields = [], removedCards = [] } = known;
  const words: readonly string[] = [...(known.capabilities ?? []), ...(known.removedCapabilities ?? [])];
  const has = new Set(known.fields?.map((field) => field.toLowerCase()));
  const gone = new Set([...removedFields, ...renames.map(({ from }) => from)].map((field) => field.toLowerCase()));
  const isGone = (field: string): boolean => gone.has(field.toLowerCase());
  // A field also becomes plain text when the type that it names is deleted, and names it again once that is back.
  const isPlain = (field: string): boolean => plainFields.includes(field) && !isRefType(fieldTypes[field]);
  return {
    type,
    fields: fields.filter((field) => !has.has(field.toLowerCase()) && !isGone(field)),
    cards: relatedCards
      .map(({ targetType }) => targetType)
      .filter((target) => !removedCards.includes(target) && !known.relatedCards?.some((card) => card.targetType === target)),
    fieldTypes: Object.keys(fieldTypes).filter(
      (field) => fieldTypes[field] && !known.fieldTypes?.[field] && !isGone(field) && !isPlain(field),
    ),
    layout: Boolean(cardLayout && !known.cardLayout),
    caps: capabilities.filter((word) => !words.includes(word)),
  };
}

const addsNothing = ({ fields, cards, fieldTypes, layout, caps }: Extension): boolean =>
  !layout && [fields, cards, fieldTypes, caps].every((added) => !added.length);

/** Whether what the entry sets up is here; lists may go by another name. */
export function haveBundled(app: App, { type }: Bundled): boolean {
  const types = app.use(customTypes).all();
  return types.has(type) || (type === 'list' && listTypeAmong([...types.values()]) !== undefined);
}

export function _vertPlan(app: App, pack: Pack): PackPlan {
  const registry = app.use(customTypes).all();
  const plan: PackPlan = {
    add: [],
    extend: [],
    ready: [],
    bundled: (pack.bundled ?? []).map((entry) => ({ type: entry.type, label: entry.label, have: haveBundled(app, entry) })),
    owned: [...registry.values()].filter(({ vertical }) => vertical === pack.id).length,
  };
  for (const shipped of pack.types ?? []) {
    const known = registry.get(shipped.type);
    const added = known && extension(shipped, known);
    if (!added) plan.add.push(shipped.type);
    else if (addsNothing(added)) plan.ready.push(shipped.type);
    else plan.extend.push(added);
  }
  return plan;
}

/** All that it brings is here, however it came. */
export function isSetUp({ add, bundled }: PackPlan): boolean {
  return !add.length && bundled.every(({ have }) => have);
}

export interface Narrowed extends Pack {
  prunedLinks?: NonNullable<PackInstalled['prunedLinks']>;
}

/** The pack with the chosen types alone, without cards that would list a type which is not there; undefined when it has none of them. */
export function _vertSubset(app: App, pack: Pack, want: unknown): Narrowed | undefined {
  const chosen = new Set(Array.isArray(want) ? want.filter((type) => typeof type === 'string' && type) : []);
  if (!chosen.size) return pack;
  const types = (pack.types ?? []).filter(({ type }) => chosen.has(type));
  return types.length ? withoutEmptyCards(app, { ...pack, types }) : undefined;
}

/** The pack without the related cards that would list a type which neither it nor this install has. */
export function withoutEmptyCards(app: App, pack: Pack): Narrowed {
  const { types = [], bundled = [] } = pack;
  const registry = app.use(customTypes).all();
  const brought = new Set([...types, ...bundled].map(({ type }) => type));
  const isThere = (type: string): boolean => brought.has(type) || registry.has(type) || isBuiltIn(type);
  const prunedLinks = types.flatMap(({ type, relatedCards = [] }) =>
    relatedCards.filter(({ targetType }) => !isThere(targetType)).map((card) => ({ type, ...card })),
  );
  const narrowed = types.map((type) => ({
    ...type,
    relatedCards: type.relatedCards?.filter(({ targetType }) => isThere(targetType)) ?? [],
  }));
  return { ...pack, types: narrowed, prunedLinks };
}
