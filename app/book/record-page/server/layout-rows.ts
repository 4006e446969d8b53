import type { App } from '#core/server/app.ts';
import type { Store } from '#core/server/store.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { LayoutEntry, LayoutScope } from '../shared/layout.ts';

export interface LayoutRow extends AnyRecord {
  layout?: LayoutEntry[];
}

/** The row that holds the layout of a type in a scope. */
export function rowId(type: string, scope: LayoutScope = ''): string {
  return scope ? `layout-${type}-${scope}` : `layout-${type}`;
}

export function readRow(store: Store, type: string, scope?: LayoutScope): LayoutRow | null {
  return store.get('entity_def', rowId(type, scope)) as LayoutRow | null;
}

/** Whatever else the stored row holds stays. */
export async function writeRow(
  { store }: App,
  type: string,
  scope: LayoutScope,
  own: { layout: LayoutEntry[]; [mark: string]: unknown },
): Promise<void> {
  const row = { kind: 'entity-layout', type, scope, ...readRow(store, type, scope), id: rowId(type, scope), ...own };
  await store.put('entity_def', row, { actor: 'system' });
}

/** Puts an arrangement aside before it is changed, so that it can be put back. */
export async function keepCopy({ store, now }: App, id: string, layout: unknown): Promise<void> {
  await store.put('entity_def', { id, layout, savedAt: new Date(now()).toISOString() }, { actor: 'system' });
}
