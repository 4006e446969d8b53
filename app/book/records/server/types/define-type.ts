import { newId } from '#core/shared/records.ts';
import { _refTypesOf, isRefType } from '../../shared/ref-routes.ts';
import { _ceDefaultCapabilities, capabilities, fields, type RelatedCard, type TypeDefinition } from '../../shared/type-definition.ts';
import type { TypeFields, TypeRequest } from '../../shared/type-routes.ts';

/** A new definition, or the stored one with what the request changes. */
export function defineType(sent: TypeRequest, stored: TypeDefinition | undefined, now: string): TypeDefinition {
  const { type, label, labelSingular, icon, description, fieldTypes, matchKey } = sent;
  const given = Object.entries({ label, labelSingular, icon, description, fieldTypes, matchKey }).filter(
    ([, value]) => value !== undefined,
  );
  return {
    createdAt: now,
    icon: 'grid',
    ...stored,
    ...Object.fromEntries(given),
    type,
    fields: fields(sent.fields ?? stored?.fields),
    capabilities:
      sent.capabilities?.filter((word) => capabilities.includes(word)) ?? stored?.capabilities ?? _ceDefaultCapabilities(type, description),
    relatedCards: sent.relatedCards ? cardsOf(sent.relatedCards, stored) : (stored?.relatedCards ?? []),
  };
}

/** The definition with each list that was sent in the place of its own. */
export function withFields(stored: TypeDefinition, sent: TypeFields): TypeDefinition {
  return {
    ...stored,
    ...(sent.fields && { fields: fields(sent.fields) }),
    ...(sent.hiddenFields && { hiddenFields: [...new Set(sent.hiddenFields)] }),
    ...(sent.fieldTypes && { fieldTypes: sent.fieldTypes }),
    ...(sent.relatedCards && { relatedCards: cardsOf(sent.relatedCards, stored) }),
  };
}

/** A card that was there before keeps its id, by which pages place it. */
function cardsOf(sent: readonly Partial<RelatedCard>[], stored: TypeDefinition | undefined): RelatedCard[] {
  return sent.flatMap(({ id, label = '', targetType }) => {
    if (!targetType) return [];
    const before = stored?.relatedCards?.find((card) => (id ? card.id === id : card.targetType === targetType && card.label === label));
    return [{ id: before?.id ?? newId('rc-'), label, targetType }];
  });
}

/** The definition once another type is gone: no card lists its records, and what a field says of them is a text. */
export function withoutType(definition: TypeDefinition, gone: string): TypeDefinition {
  const { relatedCards, fieldTypes } = definition;
  const isGone = (kind: string): boolean => isRefType(kind) && _refTypesOf(kind).every((type) => type === gone);
  return {
    ...definition,
    ...(relatedCards && { relatedCards: relatedCards.filter(({ targetType }) => targetType !== gone) }),
    ...(fieldTypes && { fieldTypes: Object.fromEntries(Object.entries(fieldTypes).filter(([, kind]) => !isGone(kind))) }),
  };
}
