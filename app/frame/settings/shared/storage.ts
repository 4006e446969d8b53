import { route, type Route } from '#core/shared/route.ts';

/** The forms that a folder of records can have. The live store is always SQLite; the others are read into it or copied out. */
export const backends = ['sqlite', 'json', 'xlsx', 'directory'] as const;
export type Backend = (typeof backends)[number];

export interface StorageItem {
  path: string;
  label: string;
  exists: boolean;
  /** A reset leaves it. */
  keep: boolean;
}
export interface Migration {
  fromType: Backend;
  fromPath: string;
  toType: Backend;
  toPath: string;
}
export interface PluralRow {
  plural: string;
  singular: string;
  merged: number;
  skipped: number;
}
export interface LegacyMoved {
  companies: { entities_updated: number; fields_stripped: number };
  contacts: { entities_updated: number; fields_stripped: number };
  notes: { created: number };
  opportunities: { migrated: number };
  links: { migrated: number };
  activities: { migrated: number };
}
type Done<More = object> = { ok: true } & More;

export const storageInfo: Route<object, Done<{ storagePath: string; items: StorageItem[] }>> = route('POST', '/api/storage-info');
export const storageReset: Route<
  { confirm?: string; keepBrandKits?: boolean; keepMasterlog?: boolean },
  Done<{ deleted: string[]; kitsRestored: number; storageType: Backend; storagePath: string }>
> = route('POST', '/api/storage-reset');
/** Overwrites no record and no file. */
export const migrateStorage: Route<Migration, Done<{ records: number }>> = route('POST', '/api/migrate-storage');
export const cleanupPlurals: Route<object, Done<{ report: PluralRow[] }>> = route('POST', '/api/cleanup-plural-entities');
export const wipeAll: Route<
  { confirm?: string; keepSequences?: boolean; keepFollowups?: boolean },
  Done<{ counts: Record<string, number> }>
> = route('POST', '/api/wipe-all-data');
export const scrubFieldNames: Route<object, Done<{ fixed: number; contacts: number; companies: number }>> = route(
  'POST',
  '/api/scrub-field-names',
);
export const moveLegacyData: Route<object, Done<LegacyMoved>> = route('POST', '/api/contact-data/migrate-to-sqlite');
export const wipeLegacyData: Route<
  { alsoWipeSqliteNotes?: boolean; alsoWipeSqliteOpps?: boolean },
  Done<{ sqliteNotes: number; sqliteOpps: number }>
> = route('POST', '/api/contact-data/wipe');
