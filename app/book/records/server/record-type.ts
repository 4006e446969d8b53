import { z } from 'zod';
import { isTableName, type AnyRecord, type TableName } from '#core/shared/records.ts';

/** What stands under `/api/entity` without being a type. */
const ownPaths: ReadonlySet<string> = new Set(['record', 'confirm', 'reject', 'needs']);

/** The name of a record type, as a request gives it. */
export const recordType: z.ZodType<TableName> = z.custom<TableName>(
  (type) => typeof type === 'string' && isTableName(type) && !ownPaths.has(type),
  'a record type is written in lower-case letters, digits and underscores',
);

export const recordFields: z.ZodType<Partial<AnyRecord>> = z.record(z.string(), z.unknown());
