/** For each built-in type, the lists of the fields that the user added and of those removed again, kept to be restored. */
export const CUSTOM_LISTS = {
  contact: { added: 'customColumns', removed: 'deletedCustomColumns' },
  company: { added: 'companyColumns', removed: 'deletedCompanyColumns' },
  opportunity: { added: 'opportunityColumns', removed: 'deletedOpportunityColumns' },
  lead: { added: 'leadColumns', removed: 'deletedLeadColumns' },
  product: { added: 'productColumns', removed: 'deletedProductColumns' },
} as const;

type Lists = (typeof CUSTOM_LISTS)[keyof typeof CUSTOM_LISTS];
export type ListKey = Lists['added' | 'removed'];
export const LIST_KEYS: readonly ListKey[] = Object.values(CUSTOM_LISTS).flatMap(({ added, removed }) => [added, removed]);

/** What is known of a field beyond its name; its values live on the records. */
export interface FieldDef {
  key?: string;
  entityType?: string;
  label?: string;
  /** `currency`, `number` and `percent` are stored as plain numbers; others are `string`, `date`, `enum`, … */
  dataType?: string;
  input?: string;
  options?: string[];
  origin?: string;
  binding?: unknown;
  sync?: unknown;
  scope?: unknown;
  comp?: string;
  source?: string;
  updatedAt?: string;
}

export type ColumnRegistry = { [Key in ListKey]: string[] } & {
  /** By record type, a colon and the field. */
  fieldDefs: { [typeAndField: string]: FieldDef };
  migrated?: boolean;
  migratedAt?: string;
  updatedAt?: string;
};

export function _emptyColumnRegistry(): ColumnRegistry {
  return { ...(Object.fromEntries(LIST_KEYS.map((key) => [key, []])) as unknown as { [Key in ListKey]: string[] }), fieldDefs: {} };
}
