import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { _zvAskP } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import { linkRecords } from '#book/records/shared/record-routes.ts';
import { geoBulk, type BulkAction } from '../../shared/territory.ts';
import { _geoGridRepaint } from './grid.ts';
import { _geoSelItems, mapper } from './state.ts';

const chosen = (id: string): string => (document.getElementById(id) as HTMLSelectElement | null)?.value ?? '';

const doneWords: Record<BulkAction, (count: number) => string> = {
  enroll: (count) => `${count} enrolled`,
  task: (count) => `${counted(count, 'task')} added for today`,
};

export async function _geoBulk(action: BulkAction, extra: { sequenceId?: string; text?: string } = {}): Promise<void> {
  const items = _geoSelItems().map(({ type, id }) => ({ type, id }));
  if (!items.length) return;
  const answer = await ask(geoBulk, { action, items, ...extra });
  if (answer.ok) {
    const { done, skipped, results } = answer;
    const notes = new Set(results.flatMap(({ ok, note }) => (!ok && note ? note : [])));
    showToast({
      kind: done ? 'success' : 'warning',
      title: `${doneWords[action](done)}${skipped ? `, ${skipped} skipped` : ''}`,
      msg: [...notes].slice(0, 3).join(' · '),
    });
  } else showToast({ kind: 'error', title: answer.error || 'Bulk action failed' });
  _geoGridRepaint();
}

export async function _geoBulkList(pressed?: HTMLButtonElement): Promise<void> {
  const items = _geoSelItems();
  if (!items.length) return;
  const lists = mapper._geoData?._lists ?? [];
  const fromId = chosen('geoListPick');
  if (!fromId) {
    const msg = lists.length ? 'Choose one in the dropdown.' : 'Create one in Lists first.';
    return void showToast({ kind: 'warning', title: 'Pick a list first', msg });
  }
  const list = lists.find(({ id }) => id === fromId);
  const done = atWork(pressed, 'Adding…');
  let linked = 0;
  for (const { id: toId } of items) {
    linked += Number((await ask(linkRecords, { type: tableName(list?.type ?? 'list'), action: 'link', fromId, toId })).ok);
  }
  done();
  showToast({ kind: linked ? 'success' : 'error', title: `Added ${linked} to ${list?.name ?? 'list'}` });
  mapper._geoGridSel.clear();
  _geoGridRepaint();
}

export async function _geoBulkEnroll(pressed?: HTMLButtonElement): Promise<void> {
  if (!_geoSelItems().length) return;
  const sequenceId = chosen('geoSeqPick');
  if (sequenceId) {
    const done = atWork(pressed, 'Enrolling…');
    return _geoBulk('enroll', { sequenceId }).finally(done);
  }
  const msg = mapper._geoData?._sequences.length ? 'Choose one in the dropdown.' : 'No sequences exist yet.';
  showToast({ kind: 'warning', title: 'Pick a sequence first', msg });
}

export async function _geoBulkTask(): Promise<void> {
  const text = await _zvAskP('What is to be done for each?', '', { placeholder: 'e.g. Call before the fair', required: true });
  if (text) await _geoBulk('task', { text });
}
