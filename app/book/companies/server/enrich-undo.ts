import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { tableName } from '#core/shared/records.ts';
import { fieldFormats } from '#book/records/server/door.ts';
import { undoEnrich } from '../shared/enrich-undo.ts';

const companies = tableName('company');

const sent = { companyId: z.string(), filled: z.record(z.string(), z.unknown()) };

export const answerEnrichUndo: Answered = answer(undoEnrich, sent, async ({ companyId, filled }, { store, use }) => {
  const company = store.get(companies, companyId);
  if (!company) return refuse(404, 'This company was not found: it may have been deleted.');
  /** A sum is stored as a number, however it was written. */
  const stored = (field: string, value: unknown): string =>
    JSON.stringify(use(fieldFormats)._fieldFmtNormValueFor('company', field, value));
  const isStill = ([field, value]: [string, unknown]): boolean => stored(field, company[field]) === stored(field, value);
  const cleared = Object.entries(filled)
    .filter(isStill)
    .map(([field]) => field);
  if (cleared.length)
    await store.patch(companies, companyId, Object.fromEntries(cleared.map((field) => [field, ''])), { reason: 'enrichment-undone' });
  return { ok: true, cleared, kept: Object.keys(filled).filter((field) => !cleared.includes(field)) };
});
