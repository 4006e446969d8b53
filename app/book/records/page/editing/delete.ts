import { ask } from '#core/page/ask.ts';
import { beforeDelete } from '#core/page/before-delete.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { _procStatus } from '#core/page/status-line.ts';
import { showToast } from '#core/page/toast.ts';
import { isTableName, type TableName } from '#core/shared/records.ts';
import { grouped } from '#core/shared/counted.ts';
import { deleteRecord } from '../../shared/record-routes.ts';
import { _etWhichFailed, type Failure, failureOf } from '../bulk/failures.ts';
import { _etClearSelection, _getSelectionForType } from '../grid/selection.ts';
import { _entityRenderOpts, _entityRows, idOf } from '../grid/state.ts';
import { viewOf } from '../grid/views.ts';
import { dropRows, withoutRefresh } from '../lists/list.ts';
import { wordFor } from '../types.ts';

function rowOf(type: string, id: string): Element | null | undefined {
  return viewOf(type)?.container.querySelector(`.body-row[data-id="${CSS.escape(id)}"]`);
}

/** Ticks stay on rows that a filter hides afterwards. */
function hiddenAmong(type: string, ids: readonly string[]): string {
  const shown = new Set(_entityRows[type]?.map((row) => idOf(row, _entityRenderOpts[type]?.idField)));
  const { length: hidden } = ids.filter((id) => !shown.has(id));
  return hidden ? `${grouped(hidden)} of them ${hidden === 1 ? 'is' : 'are'} hidden by the filter, and will go too.` : '';
}

type Picked = ReturnType<typeof _getSelectionForType>;

/** A long run takes its rows out of the list as it goes: the room of those that are gone would stand empty. */
const dropEveryMs = 1000;
/** To draw a long list takes a while, and nothing is deleted meanwhile: so many times as long it stays as it is. */
const rest = 4;
/** While a row fades, the window draws without end, and each answer waits for it. */
const fadeEveryMs = 500;

/** Removes records one after another; one that can't be removed stops none of the others. */
async function deleteEach(type: TableName, { ids, items }: Picked): Promise<{ deleted: Set<string>; failures: Failure[] }> {
  const deleted = new Set<string>();
  const failures: Failure[] = [];
  const status = _procStatus(`Deleting ${grouped(ids.length)} ${wordFor(type, ids.length)}…`);
  let dropAt = performance.now() + dropEveryMs;
  let fadeAt = 0;
  let fading: string[] = [];
  for (const [at, entityId] of ids.entries()) {
    if (performance.now() >= fadeAt) {
      status.step(`Deleting ${grouped(at + 1)} of ${grouped(ids.length)}…`);
      for (const id of fading) rowOf(type, id)?.classList.add('gone');
      fading = [];
      fadeAt = performance.now() + fadeEveryMs;
    }
    const answer = await ask(deleteRecord, { entityType: type, entityId });
    if (answer.ok) {
      deleted.add(entityId);
      fading.push(entityId);
    } else failures.push(failureOf(type, items[at], entityId, answer.error));
    const now = performance.now();
    if (now < dropAt) continue;
    dropRows(type, deleted);
    const drawn = performance.now();
    dropAt = drawn + Math.max(dropEveryMs, (drawn - now) * rest);
  }
  status.done();
  return { deleted, failures };
}

export async function _etDeleteSelected(type: string): Promise<void> {
  const picked = _getSelectionForType(type);
  const { ids } = picked;
  if (!ids.length || !isTableName(type)) return;
  const what = `${grouped(ids.length)} ${wordFor(type, ids.length)}`;
  const inTeam = on._rsDeletionNote?.(ids.length);
  const lines = [`This will permanently remove ${what} and cannot be undone.`, hiddenAmong(type, ids), inTeam];
  if (!(await showConfirm(`Delete ${what}?`, lines, `Delete ${grouped(ids.length)}`))) return;
  await beforeDelete(type, ids);
  const { deleted, failures } = await withoutRefresh(type, () => deleteEach(type, picked));
  on._pruneRecentlyViewed(type, [...deleted]);
  _etClearSelection(type);
  dropRows(type, deleted);
  const { length: failed } = failures;
  showToast({
    kind: failed ? 'error' : 'success',
    title: 'Done',
    msg: `${deleted.size} deleted${failed ? `, ${failed} failed` : ''}`,
    ..._etWhichFailed(failures),
  });
}
