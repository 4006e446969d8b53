import { on } from '#core/page/handlers.ts';
import { readRecord } from './reload.ts';

/** Opens the page of a record that is known by its type and id alone; `name` shows when it can't be read. */
export async function _edGoRecordFor(type: string, id: string, name = ''): Promise<void> {
  try {
    const record = await readRecord(type, id);
    await on._openEntityPage(type, id, record ?? { id, name });
  } catch (error) {
    on.showToast({ kind: 'error', title: 'Record', msg: error instanceof Error ? error.message : 'The record could not be opened.' });
  }
}
