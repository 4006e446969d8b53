import { _cardLayoutClean } from '#book/records/shared/card-design.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import type { PackType } from '../shared/pack.ts';

const dangerous = new Set(['__proto__', 'constructor', 'prototype']);

/** A copy without the keys that would change what objects are, at any depth. */
export function _packSafeObj(object: unknown): { [key: string]: unknown } {
  return Object.fromEntries(
    Object.entries(object ?? {})
      .filter(([key]) => !dangerous.has(key))
      .map(([key, value]) => [key, safe(value)]),
  );
}

function safe(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(safe);
  return value && typeof value === 'object' ? _packSafeObj(value) : value;
}

/** A type as a pack ships it; whatever comes from a file takes the same way, since nothing in one is trusted. */
export function _packTypeFromDef(def: unknown): PackType {
  const given = _packSafeObj(def) as Partial<Record<keyof TypeDefinition, unknown>>;
  const cardLayout = _cardLayoutClean(given.cardLayout);
  const cards = list(given.relatedCards) as { label?: unknown; targetType?: unknown }[];
  return {
    type: text(given.type),
    label: text(given.label),
    labelSingular: text(given.labelSingular),
    icon: text(given.icon) || 'grid',
    description: text(given.description),
    fields: list(given.fields).map(text).filter(Boolean),
    fieldTypes: Object.fromEntries(Object.entries(Object(given.fieldTypes) as object).map(([field, type]) => [field, text(type)])),
    capabilities: list(given.capabilities).map(text),
    relatedCards: cards
      .map((card) => ({ label: text(card?.label), targetType: text(card?.targetType) }))
      .filter(({ targetType }) => targetType),
    ...(given.isPlace === true && { isPlace: true }),
    ...(cardLayout && { cardLayout }),
  };
}

function list(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function text(value: unknown): string {
  return value === null || value === undefined || typeof value === 'object' ? '' : String(value);
}
