import { on } from '#core/page/handlers.ts';
import { SECTION_REGISTRY } from '#core/page/sections.ts';
import { fieldsOf, SUPERSEDED } from '#book/records/shared/columns.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import { _zvFieldLocked, isListMark, isSystemField } from '../core/system-field.ts';

const ownKeys: ReadonlySet<string> = new Set([
  'name',
  'cardid',
  'createdat',
  'updatedat',
  'entitytype',
  'entityid',
  '_pendingconfirm',
  '_hiddenfields',
  'links',
]);

/** What is known of a type; a lead has a definition also before the registry knows one. */
export function definitionOf(type: string): TypeDefinition | undefined {
  return on._edtDef(type) ?? on._builtinEntityDef(type) ?? undefined;
}

/** In lower case: what the user hid or took off the type, and what stands under another name too. */
export function leftOut(type: string): ReadonlySet<string> {
  const { fields = [], hiddenFields = [], removedFields = [] } = definitionOf(type) ?? {};
  // A partner's site stands under both names.
  const site = type === 'partner' && fields.includes('website') ? ['url'] : [];
  const copies = [...(fieldsOf(SUPERSEDED, type) ?? []), ...site].filter((key) => !fields.includes(key));
  return new Set([...hiddenFields, ...removedFields, ...copies].map((key) => key.toLowerCase()));
}

/** The fields that a type declares, or that the user added to it, and its cards show. */
export function _edtFieldKeys(type: string): string[] {
  const { fields = [], hiddenFields = [] } = definitionOf(type) ?? {};
  const hidden = new Set(hiddenFields.map((key) => key.toLowerCase()));
  return [...new Set([...fields, ...(on._fmFields[type] ?? [])])].filter(
    (key) => key !== 'id' && !ownKeys.has(key.toLowerCase()) && !hidden.has(key.toLowerCase()),
  );
}

/** A bare day on the reader's own calendar, wherever they are; anything else as it is written. */
export function _edtFmtDate(value: unknown): string {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)$/.exec(String(value ?? '')) ?? [];
  if (!year) return String(value ?? '');
  return new Date(Number(year), Number(month) - 1, Number(day)).toLocaleDateString(undefined, {
    weekday: 'short',
    month: 'short',
    day: 'numeric',
    year: 'numeric',
  });
}

/** A picture or another file that a record holds as text: nothing to read or to type. */
export function isFile(value: unknown): boolean {
  return /^data:/i.test(String(value ?? ''));
}

export interface FieldGroups {
  /** What the type declares, in its order. */
  main: string[];
  /** What else the record holds. */
  more: string[];
  /** What the app sets itself. */
  sys: string[];
}

export function _edtGroupKeys(keys: readonly string[], type: string): FieldGroups {
  const place = new Map((definitionOf(type)?.fields ?? []).map((key, at) => [key.toLowerCase(), at]));
  const placeOf = (key: string): number | undefined => place.get(key.toLowerCase());
  const open = keys.filter((key) => !_zvFieldLocked(key));
  return {
    main: open.filter((key) => placeOf(key) !== undefined).toSorted((a, b) => placeOf(a)! - placeOf(b)!),
    more: open.filter((key) => placeOf(key) === undefined),
    sys: keys.filter(_zvFieldLocked),
  };
}

/** Whether another card of the record shows a field: changed there, what hangs on it changes too. */
const isOnCard = (type: string, key: string): boolean =>
  Object.values(SECTION_REGISTRY).some((card) => card.recordFields?.includes(key) && on._cardFitsType(card.type, type));

/** The same groups, with what the app works out itself among what it sets, and without what other cards show alone. */
export function keptApart({ main, more, sys }: FieldGroups, type: string, record: Fields): FieldGroups {
  const isOpen = (key: string): boolean => !isSystemField(type, key, record);
  const kept = [...main, ...more].filter((key) => !isOpen(key) && !isListMark(key, record));
  return { main: main.filter(isOpen), more: more.filter((key) => isOpen(key) && !isOnCard(type, key)), sys: [...kept, ...sys] };
}
