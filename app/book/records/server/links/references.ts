import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import type { Incoming, Store } from '#core/server/store.ts';
import { type AnyRecord, isTableName, tableName } from '#core/shared/records.ts';
import { holds } from '#core/shared/searched.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { namesakes } from '../../shared/namesakes.ts';
import { displayName } from '../../shared/record-name.ts';
import { isCompanion, ownIdOf, readRef, refBeside, refSearch, setRef, type RefHit } from '../../shared/ref-routes.ts';
import { recordType } from '../record-type.ts';

/** A record may name another in several fields; their link goes with the last of them. */
function stillNames(record: AnyRecord, id: string): boolean {
  return Object.entries(record).some(([key, value]) => value === id || (key.endsWith('Ref') && readRef(value)?.[1] === id));
}

function nameAt(store: Store, reference: string): string {
  const [type = '', id = ''] = readRef(reference) ?? [];
  const named = isTableName(type) && store.get(type, id);
  return named ? displayName(type, named) : '';
}

/** A field that was typed over names no record any more: what it pointed at before would be opened under another's name. */
export function dropStaleRefs({ record, previous }: Incoming, store: Store): void {
  if (!previous) return;
  for (const [key, value] of Object.entries(previous)) {
    if (!isCompanion(key, value) || record[key] !== value) continue;
    const shown = key.slice(0, -'Ref'.length);
    if (shown in previous && record[shown] !== previous[shown] && record[shown] !== nameAt(store, String(value))) record[key] = '';
  }
}

/** What a built-in type keeps of a record beside its name. */
function besides(type: string, key: string, named: AnyRecord | null): Partial<AnyRecord> {
  const own = ownIdOf(type, key);
  return { ...(own && { [own.field]: named?.id ?? '' }), ...(own?.type === 'contact' && { contactEmail: String(named?.['email'] ?? '') }) };
}

async function search({ api }: App, type: string, q: string): Promise<RefHit[]> {
  const found = await api(recordSearch, { q, type });
  if (!found.ok) return [];
  // Two of one name may work at one account.
  const alike = namesakes(found.results, ({ name, sub }) => `${name}\n${sub}`);
  return found.results.map((hit) => {
    const sub = [hit.sub, alike.has(hit) && hit.sub !== hit.email && hit.email].filter(Boolean).join(' · ');
    return { type, id: hit.id, name: hit.name, ...(sub && { sub }) };
  });
}

const text = z.string().optional();

export const answerReferences: Answered[] = [
  answer(refSearch, { types: z.string(), q: z.string().trim().min(2) }, async ({ types, q }, app) => {
    const found = await Promise.all(
      types
        .split(',')
        .filter(isTableName)
        .map((type) => search(app, type, q)),
    );
    // An account's people and deals are found by its name too, and would stand before it.
    const isNamed = ({ name }: RefHit): number => Number(holds(name, q));
    return { ok: true, results: found.flat().toSorted((a, b) => isNamed(b) - isNamed(a)) };
  }),
  answer(
    setRef,
    {
      entityType: recordType,
      entityId: z.string(),
      key: z
        .string()
        .min(1)
        .refine((key) => !/^id$/i.test(key)),
      refType: text,
      refId: text,
    },
    async ({ entityType, entityId, key, refType = '', refId = '' }, { store }) => {
      const before = store.get(entityType, entityId) as AnyRecord | null;
      if (!before) return refuse(404, 'This record was not found: it may have been deleted.');
      const named = refId && isTableName(refType) ? (store.get(tableName(refType), refId) as AnyRecord | null) : null;
      if (refId && !named) return refuse(404, 'The record to link was not found: it may have been deleted.');
      const [, earlier] = readRef(refBeside(entityType, before, key)) ?? readRef(before[key]) ?? [];
      // Nothing is awaited between the three, so that no reader finds them half done.
      const saved = store.patch(entityType, entityId, {
        [key]: named ? displayName(refType, named) : '',
        [`${key}Ref`]: named ? `${refType}:${refId}` : '',
        ...besides(entityType, key, named),
      });
      const linked = named && store.link(entityId, refId);
      const record = (await saved) as AnyRecord;
      await linked;
      if (earlier && earlier !== refId && !stillNames(record, earlier)) await store.unlink(entityId, earlier);
      return { ok: true, record };
    },
  ),
];
