import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { tableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import { customTypes } from '../door.ts';
import { comparableName } from '../../shared/comparable.ts';
import { firstText } from '../../shared/first-text.ts';
import { displayName } from '../../shared/record-name.ts';
import { _refTypesOf, isRefType, readRef, refBeside, setRef } from '../../shared/ref-routes.ts';

const nameFields = ['firstName', 'lastName', 'companyName', 'name', 'title', 'label', 'email'] as const;

/** The one record of these types by each of the wanted names; none where several have it. */
async function onlyNamed({ store }: App, types: readonly string[], wanted: ReadonlySet<string>): Promise<Map<string, string | null>> {
  const found = new Map<string, string | null>();
  for (const type of types) {
    await eachInSteps(await store.findLiteSoon(tableName(type), nameFields), (record) => {
      const name = comparableName(displayName(type, record));
      if (wanted.has(name)) found.set(name, found.has(name) ? null : `${type}:${record.id}`);
    });
  }
  return found;
}

/** What a field of this type points at once it says `name`: a reference, an empty one for no name, or undefined where it stays a text. */
export async function refNamed(app: App, type: Table, field: string, name: unknown): Promise<string | undefined> {
  const kind = app.use(customTypes).all().get(type)?.fieldTypes?.[field];
  if (!isRefType(kind) || typeof name !== 'string') return undefined;
  const wanted = comparableName(name);
  return wanted && ((await onlyNamed(app, _refTypesOf(kind), new Set([wanted]))).get(wanted) ?? undefined);
}

/** A field that names a record of another type is joined to it, as when its name is typed; what nobody can tell stays a text. */
export async function pointRefs(app: App, type: Table, ids: readonly string[]): Promise<void> {
  const { fieldTypes = {} } = app.use(customTypes).all().get(type) ?? {};
  for (const [field, kind] of Object.entries(fieldTypes).filter(([, one]) => isRefType(one))) {
    const open = [...new Set(ids)].flatMap((id) => {
      const record = app.store.get(type, id) as AnyRecord | null;
      const name = record && !refBeside(type, record, field) ? comparableName(firstText(record, field)) : '';
      return name ? [{ id, name }] : [];
    });
    if (!open.length) continue;
    const records = await onlyNamed(app, _refTypesOf(kind), new Set(open.map(({ name }) => name)));
    for (const { id, name } of open) {
      const [refType, refId] = readRef(records.get(name)) ?? [];
      if (refType && refId) await app.api(setRef, { entityType: type, entityId: id, key: field, refType, refId });
      const due = pause();
      if (due) await due;
    }
  }
}
