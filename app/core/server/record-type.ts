import { z } from 'zod';
import { isTableName, type TableName } from '#core/shared/records.ts';

/** The name of a record type, as a request gives it. */
export const recordType: z.ZodType<TableName> = z.custom<TableName>(
  (name) => typeof name === 'string' && isTableName(name),
  'this is no record type',
);
