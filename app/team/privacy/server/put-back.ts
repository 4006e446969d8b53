// A backup from before an erase brings the person back, and knows of no erase.
import { existsSync } from 'node:fs';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { RecordTypes } from '#core/shared/records.ts';
import { erasedAddresses } from './erased-addresses.ts';

const remembered = ['privacy_erased', 'privacy_request'] as const;
type Remembered = (typeof remembered)[number];

/** The rows of the book that was set aside. */
function rowsAside({ store }: App, path: string): [table: Remembered, row: RecordTypes[Remembered]][] {
  store.sidePrepare('ATTACH DATABASE ? AS aside').run(path);
  try {
    const names = store.sidePrepare<{ name: string }>('SELECT name FROM aside.sqlite_master').all();
    return remembered.flatMap((table) => {
      const rows = names.some(({ name }) => name === table) && store.sidePrepare<{ data: string }>(`SELECT data FROM aside.${table}`).all();
      return (rows || []).map(({ data }): [Remembered, RecordTypes[Remembered]] => [table, JSON.parse(data)]);
    });
  } finally {
    store.sideExec('DETACH DATABASE aside');
  }
}

/**
 * Once after each restore: the book that was set aside still tells whose addresses were erased, and how each request was handled. So
 * whoever is back with the backup counts as added again, and the receipts stand.
 */
export async function rememberErases(app: App): Promise<void> {
  const { store, log } = app;
  const aside = `${store.path}.pre-restore`;
  const state = store.get('privacy_state', 'retention');
  if (store.restoredAt <= (state?.putBackAt ?? 0) || !existsSync(aside)) return;
  try {
    const { installId } = app.loadConfig();
    for (const [table, row] of rowsAside(app, aside))
      // The book of another computer brings its own past.
      if (row.createdByInstallId === installId && !store.get(table, row.id)) await store.put(table, row, { actor: 'privacy' });
  } catch (error) {
    log(`[privacy] who was erased since the backup is not known any more: ${reasonOf(error)}`);
  }
  const empty = { firstDue: {}, due: 0, undated: 0, lastSweepAt: '' };
  await store.put('privacy_state', { ...empty, ...state, id: 'retention', putBackAt: store.restoredAt }, { actor: 'privacy' });
  await app.use(erasedAddresses).check();
}
