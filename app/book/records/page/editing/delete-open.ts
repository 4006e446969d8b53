import { ask } from '#core/page/ask.ts';
import { beforeDelete } from '#core/page/before-delete.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { isTableName } from '#core/shared/records.ts';
import { deleteRecord } from '../../shared/record-routes.ts';
import { displayName } from '../../shared/record-name.ts';
import { recordOnPage } from '../custom/state.ts';
import { dropRows } from '../lists/list.ts';
import { goCustomEntity } from '../lists/panels.ts';

/** Deletes the record whose page is open, after asking; its list shows then. */
export async function _etDeleteOpen(): Promise<void> {
  const open = recordOnPage();
  if (!open || !isTableName(open.type)) return;
  const { type, id, record } = open;
  const name = displayName(type, record);
  const lines = [`This will permanently remove ${name} and cannot be undone.`, on._rsDeletionNote?.()];
  if (!(await showConfirm(`Delete ${name}?`, lines, 'Delete'))) return;
  await beforeDelete(type, [id]);
  const answer = await ask(deleteRecord, { entityType: type, entityId: id });
  if (!answer.ok) return void showToast({ kind: 'error', title: `Could not delete ${name}`, msg: answer.error });
  on._pruneRecentlyViewed(type, [id]);
  dropRows(type, new Set([id]));
  await goCustomEntity(type);
  showToast({ kind: 'success', title: `${name} was deleted` });
}
