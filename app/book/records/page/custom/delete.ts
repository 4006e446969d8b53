import { agree } from '#core/page/agree.ts';
import { ask } from '#core/page/ask.ts';
import { beforeDelete } from '#core/page/before-delete.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { isTableName } from '#core/shared/records.ts';
import { removeRecord } from '../../shared/record-routes.ts';
import { goCustomEntity } from '../lists/panels.ts';
import { openRecord } from './state.ts';

/** Removes the open record, after asking. */
export async function _customEntityDeleteCurrent(): Promise<void> {
  const open = openRecord();
  if (!open || !isTableName(open.type)) return;
  const question = `Delete "${open.record['name'] || open.id}"? ${on._rsDeletionNote?.() ?? ''}`;
  if (!(await agree(question.trim(), 'Delete'))) return;
  await beforeDelete(open.type, [open.id]);
  const answer = await ask(removeRecord, { type: open.type, action: 'delete', id: open.id });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not delete it', msg: answer.error });
  on._pruneRecentlyViewed(open.type, [open.id]);
  await goCustomEntity(open.type);
}
