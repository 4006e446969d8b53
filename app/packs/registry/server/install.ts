import { coreLayouts } from '#book/record-page/server/door.ts';
import type { App } from '#core/server/app.ts';
import { isTableName, newId, tableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { isBuiltIn } from '#book/records/shared/built-in-types.ts';
import { capabilities, fields, type Capability, type TypeDefinition } from '#book/records/shared/type-definition.ts';
import type { Installed, LeftOut, PackType } from '../shared/pack.ts';

/** Why a type of a pack can't be one of this install; empty when it can. */
function whyNot({ type }: PackType): string {
  if (!isTableName(type)) return 'its key is no name of a record type';
  return isBuiltIn(type) ? 'it comes with the app' : '';
}

/** Adds the types that this install lacks, and to those it has what they lack; nothing that is there changes or goes. */
export async function installTypes(
  app: App,
  packId: string,
  types: readonly PackType[],
): Promise<Pick<Installed, 'created' | 'extended' | 'dropped'>> {
  const dropped = types.map((one): LeftOut => ({ type: one.type || '(no key)', why: whyNot(one) })).filter(({ why }) => why);
  const [created, extended]: [string[], string[]] = [[], []];
  const createdAt = new Date(app.now()).toISOString();
  await app.use(customTypes).change((registry) => {
    for (const shipped of types.filter((one) => !whyNot(one))) {
      const { type, icon } = shipped;
      const known = registry.get(type);
      const next = extendedBy(known ?? { type, icon, createdAt, vertical: packId }, shipped);
      if (!next) continue;
      registry.set(type, next);
      (known ? extended : created).push(type);
    }
  });
  for (const type of created) app.store.ensureTable(tableName(type));
  await app.use(coreLayouts).apply();
  return { created, extended, dropped };
}

/** The definition with what the pack adds to it; undefined when that is nothing. */
function extendedBy(known: TypeDefinition, shipped: PackType): TypeDefinition | undefined {
  const has = new Set(known.fields?.map((field) => field.toLowerCase()));
  const newFields = shipped.fields.filter((field) => !has.has(field.toLowerCase()));
  const newCards = shipped.relatedCards.filter(({ targetType }) => !known.relatedCards?.some((card) => card.targetType === targetType));
  const newTypes = Object.entries(shipped.fieldTypes).filter(([field, type]) => type && !known.fieldTypes?.[field]);
  const newWords = capabilities.filter(
    (word): word is Capability => shipped.capabilities.includes(word) && !known.capabilities?.includes(word),
  );
  const cardLayout = known.cardLayout ? undefined : shipped.cardLayout;
  if (known.fields && !(newFields.length || newCards.length || newTypes.length || newWords.length || cardLayout)) return undefined;
  const { label, labelSingular, description } = shipped;
  return {
    label,
    labelSingular,
    description,
    ...known,
    fields: fields([...(known.fields ?? []), ...newFields]),
    fieldTypes: { ...known.fieldTypes, ...Object.fromEntries(newTypes) },
    relatedCards: [...(known.relatedCards ?? []), ...newCards.map((card) => ({ id: newId('rc-'), ...card }))],
    capabilities: [...(known.capabilities ?? []), ...newWords],
    ...(cardLayout && { cardLayout }),
  };
}
