import { z } from 'zod';
import { isTableName, type TableName } from '#core/shared/records.ts';

export const recordType: z.ZodType<TableName> = z.custom<TableName>((name) => typeof name === 'string' && isTableName(name), 'this is no record type');
