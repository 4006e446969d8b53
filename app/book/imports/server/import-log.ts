import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { addImportLog, importLogs, type ImportEntry, type ImportItem, type ImportLog, type ImportSummary } from '../shared/import-log.ts';
import { importLog, type ImportLogs } from './door.ts';

const mostEntries = 100;
const mostItems = 500;

export function makeImportLog({ store, now, log, use }: App): ImportLogs {
  const newestFirst = (): ImportLog[] => store.getAll('import_log').sort((a, b) => String(b.at).localeCompare(String(a.at)));
  return {
    newest: (most) => newestFirst().slice(0, most),
    async _recordImportLog(entry) {
      try {
        const rec = await store.put('import_log', { ...complete(entry), id: newId('imp'), at: new Date(now()).toISOString() });
        // One that can't be removed goes with a later import.
        await Promise.allSettled(
          newestFirst()
            .slice(mostEntries)
            .map(({ id }) => store.remove('import_log', id)),
        );
        void use(rules)._autoEvalEvent('import.completed', { type: 'import_log', rec });
        return rec.id;
      } catch (error) {
        log(`[import] not noted in the history: ${(error as Error).message}`);
        return '';
      }
    },
  };
}

function complete({ kind, source = '', label = '', entityType = '', summary = {}, items = [] }: ImportEntry): Omit<ImportLog, 'id' | 'at'> {
  const { created = 0, updated = 0, duplicate = 0, failed = 0, total = 0 } = summary;
  return {
    kind: kind || 'import',
    source,
    label,
    entityType,
    summary: { created, updated, duplicate, failed, total },
    items: items.slice(0, mostItems),
  };
}

const text = z.string().optional();
const item: z.ZodType<ImportItem> = z.object({
  outcome: z.enum(['created', 'updated', 'duplicate', 'failed']),
  name: text,
  entityType: text,
  id: text,
  matchedId: text,
  matchedName: text,
  via: text,
  error: text,
  domain: text,
});
const count = z.coerce.number().catch(0).optional();
const summary: z.ZodType<Partial<ImportSummary>> = z.object({
  created: count,
  updated: count,
  duplicate: count,
  failed: count,
  total: count,
});

export const answerImportLog: Answered[] = [
  answer(importLogs, { limit: z.coerce.number().int().positive().optional() }, ({ limit = mostEntries }, { use }) => ({
    ok: true,
    logs: use(importLog).newest(limit),
  })),
  answer(
    addImportLog,
    { kind: text, source: text, label: text, entityType: text, summary: summary.optional(), items: z.array(item).optional() },
    async (entry, { use }) => {
      const id = await use(importLog)._recordImportLog(entry);
      return id ? { ok: true, id } : refuse(500, 'The import could not be noted in the history.');
    },
  ),
];
