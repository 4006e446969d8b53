import type { CardDesign } from './card-design.ts';

export const capabilities = [
  'contacts',
  'notes',
  'activities',
  'email_history',
  'opportunities',
  'documents',
  'ai_insights',
  'email_oneoff',
  'sequences',
  'related_records',
  'event',
] as const;
/** A feature that the records of a type have. */
export type Capability = (typeof capabilities)[number];

export interface RelatedCard {
  id: string;
  label: string;
  /** The type that the card lists. */
  targetType: string;
}

/** A field that got another name; `at` tells it from the same change made at another time. */
export interface FieldRename {
  from: string;
  to: string;
  at: string;
}

/** What one kind of record is that the user, a pack or an import brought. Stored ones may lack any field but `type`. */
export interface TypeDefinition {
  /** The key, which also names the table. */
  type: string;
  /** In the plural: "Leads". */
  label?: string;
  /** An older name of `label`. */
  labelPlural?: string;
  labelSingular?: string;
  icon?: string;
  description?: string;
  fields?: string[];
  /** By which an imported row is found among the records; `name` when absent. */
  matchKey?: string;
  /** `date`, `currency`, `url`, `email`, `phone`, `pill`, … or `ref:` and the type whose records the field names. */
  fieldTypes?: { [field: string]: string };
  fieldLabels?: { [field: string]: string };
  hiddenFields?: string[];
  /** What its fields were called before, the latest last: colleagues' installs follow. */
  renames?: FieldRename[];
  /** Fields that the user took off the type here. */
  removedFields?: string[];
  /** Fields that held something of a kind, such as a date, until the user made them plain text here. */
  plainFields?: string[];
  capabilities?: Capability[];
  relatedCards?: RelatedCard[];
  /** What the user took off the type here, the cards by the types that they listed. */
  removedCapabilities?: Capability[];
  removedCards?: string[];
  /** The plain card when absent. */
  cardLayout?: CardDesign;
  /** Its records are places. */
  isPlace?: boolean;
  /** The words that a type of events uses for what events have. */
  eventWords?: { [word: string]: string };
  /** The pack that brought the type. */
  vertical?: string;
  /** A colleague's type, come with their records. */
  syncedType?: boolean;
  createdAt?: string;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    /** The registry of types, that of columns, and a column configuration for each type. */
    entity_def: AnyRecord;
  }
}

/** Where a pack's record says whose it is; another company in it, such as a home's owner, is somebody that only the user can tell. */
const accountFields = new Set(['company', 'client', 'customer', 'account']);

/** Whether a record is the one's that this field names. What the user's own types name, they belong to. */
export const saysWhose = ({ vertical }: Pick<TypeDefinition, 'vertical'>, field: string): boolean => !vertical || accountFields.has(field);

const defaults: readonly [words: RegExp, capabilities: readonly Capability[]][] = [
  [/product|sku|item|catalog|asset|inventory|equipment/, ['related_records', 'notes', 'contacts', 'documents']],
  [/event|conference|meeting|webinar|tradeshow|summit/, ['related_records', 'notes', 'contacts']],
  [/partner|vendor|supplier|agency|reseller|integrator/, ['related_records', 'notes', 'ai_insights', 'opportunities']],
  [/^/, ['related_records', 'notes', 'ai_insights']],
];

/** What a new type's records offer when nobody chose. */
export function _ceDefaultCapabilities(typeName: string, description = ''): Capability[] {
  const text = `${typeName} ${description}`.toLowerCase();
  return [...(defaults.find(([words]) => words.test(text))?.[1] ?? [])];
}

/** Under these names the app keeps something of its own in each record, and shows it nowhere; the last of them every object has. */
const taken = new Map([
  ['id', 'ID'],
  ['extra', 'Extra'],
  ['vertical', 'Vertical'],
  ['constructor', 'Constructor'],
]);

/** A type's field list in its normal form: no repeats, whatever their capitals, none that is taken, and the name first. */
export function fields(list: unknown): string[] {
  const byKey = new Map<string, string>([['name', 'name']]);
  const seen = new Set<string>();
  for (const entry of Array.isArray(list) ? list : []) {
    const typed = String(entry ?? '').trim();
    const field = taken.get(typed) ?? typed;
    const key = field.toLowerCase();
    if (field && !seen.has(key)) byKey.set(key, field);
    seen.add(key);
  }
  return [...byKey.values()];
}

/** Under which key a record holds a field of its type: the name stands under `name`, where all look for it, also where the type has it as `Name`. */
export function heldUnder(field: string): string {
  return field.toLowerCase() === 'name' ? 'name' : field;
}

/** Where a record holds a field under another name as well: an account's manager is its owner. */
export const otherName = (type: string, field: string): string | undefined =>
  type === 'company' && field === 'nam' ? 'accountOwner' : undefined;
