import { _cardLayoutClean } from '#book/records/shared/card-design.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import type { PackType } from '../shared/pack.ts';

const dangerous = new Set(['__proto__', 'constructor', 'prototype']);

/** A copy without the keys that would change what objects are. */
export function _packSafeObj(object: unknown): { [key: string]: unknown } {
  return Object.fromEntries(Object.entries(object ?? {}).filter(([key]) => !dangerous.has(key)));
}

/** A type as a pack ships it; whatever comes from a file takes the same way, since nothing in one is trusted. */
export function _packTypeFromDef(def: unknown): PackType {
  const given = _packSafeObj(def) as Partial<Record<keyof TypeDefinition, unknown>>;
  const cardLayout = _cardLayoutClean(given.cardLayout);
  const cards = list(given.relatedCards).map((card) => _packSafeObj(card));
  return {
    type: text(given.type),
    label: text(given.label),
    labelSingular: text(given.labelSingular),
    icon: text(given.icon) || 'grid',
    description: text(given.description),
    fields: list(given.fields).map(text).filter(Boolean),
    fieldTypes: Object.fromEntries(Object.entries(_packSafeObj(given.fieldTypes)).map(([field, type]) => [field, text(type)])),
    capabilities: list(given.capabilities).map(text),
    relatedCards: cards
      .map(({ label, targetType }) => ({ label: text(label), targetType: text(targetType) }))
      .filter(({ targetType }) => targetType),
    ...(cardLayout && { cardLayout }),
  };
}

function list(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function text(value: unknown): string {
  return value === null || value === undefined || typeof value === 'object' ? '' : String(value);
}
