import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { isTableName } from '#core/shared/records.ts';
import { formatWords, magnitude } from '../shared/field-format.ts';
import { loadCustomColumnRegistry } from './columns/registry.ts';
import { customTypes, fieldFormats, type FieldFormats } from './door.ts';

type Fixed = Awaited<ReturnType<FieldFormats['_fieldFmtMigrate']>>;
const sweepId = 'field-format-sweep';

/** Puts the stored records of these types in form, one by one. */
export async function sweepFormats(app: App, types: Iterable<string>, putInForm: FieldFormats['_fieldFmtNormRec']): Promise<Fixed> {
  const fixed = { rowsFixed: 0, valsFixed: 0 };
  for (const type of [...types].filter(isTableName)) {
    for (const { id } of await app.store.findLiteSoon(type, [])) {
      const record = app.store.get(type, id);
      const changed = record ? putInForm(type, record) : 0;
      if (record && changed && (await written(app.store.put(type, record, { actor: 'system', reason: 'field-format-normalize' })))) {
        fixed.rowsFixed += 1;
        fixed.valsFixed += changed;
      }
      const due = pause();
      if (due) await due;
    }
  }
  if (fixed.valsFixed) app.log(`[field-formats] normalized ${fixed.valsFixed} value(s) across ${fixed.rowsFixed} row(s)`);
  return fixed;
}

function written(write: Promise<unknown>): Promise<boolean> {
  return write.then(
    () => true,
    () => false,
  );
}

/** Has the records of a type follow once its fields hold other kinds of value; what they say meanwhile is shown as it was written. */
export function sweepType(app: App, type: string): void {
  app.after(`putting ${type} in the form of its fields`, 0, () => app.use(fieldFormats)._fieldFmtMigrate([type]));
}

/** Every write is put in form, so a sweep finds nothing new before a definition or the rules change. */
export async function sweepWhenChanged(app: App): Promise<void> {
  const rules = createHash('sha256')
    .update(JSON.stringify(rulesNow(app)))
    .digest('hex');
  if (app.store.get('entity_def', sweepId)?.rules === rules) return;
  await app.use(fieldFormats)._fieldFmtMigrate();
  await app.store.put('entity_def', { id: sweepId, rules }, { actor: 'system' });
}

function rulesNow(app: App): unknown {
  const defined = Object.entries(loadCustomColumnRegistry(app).fieldDefs).map(([key, { dataType }]) => [key, dataType]);
  const typed = [...app.use(customTypes).all()].map(([type, { fieldTypes }]) => [type, fieldTypes]);
  return [formatWords, magnitude, 'days', defined, typed];
}
