import { ask } from '#core/page/ask.ts';
import { _zvAskP } from '#core/page/questions.ts';
import { _procStatus } from '#core/page/status-line.ts';
import { showToast } from '#core/page/toast.ts';
import { isTableName } from '#core/shared/records.ts';
import { grouped } from '#core/shared/counted.ts';
import { allLists } from '#book/lists/shared/list-routes.ts';
import { listTypeAmong } from '#book/lists/shared/list-type.ts';
import { linkRecords, saveRecord } from '../../shared/record-routes.ts';
import { typeList } from '../../shared/type-routes.ts';
import { _etClearSelection, _getSelectionForType } from '../grid/selection.ts';
import { _etWhichFailed, type Failure, failureOf } from './failures.ts';
import { _etShowPickerModal } from './picker.ts';

export interface ListOption {
  type: string;
  id: string;
  label: string;
  group: string;
}
const newList = '__new__';

interface Target {
  /** The list that the user came from to gather records for it. */
  _zvAddToListTarget: { id: string; name: string } | null;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Target {}
}
const page = window as unknown as Target;
page._zvAddToListTarget = null;

/** The record type that new lists are written into; empty when there is none. */
export async function _zvListWriteType(): Promise<string> {
  const answer = await ask(typeList, {});
  return (
    (answer.ok &&
      listTypeAmong(Object.entries(answer.types).map(([type, definition]) => ({ ...definition, type: definition.type || type })))?.type) ||
    ''
  );
}

async function listOptions(listType: string): Promise<ListOption[]> {
  const answer = await ask(allLists, {});
  const lists = (answer.ok ? answer.lists : []).map(({ type, id, name }): ListOption => ({ type, id, label: name || id, group: 'List' }));
  const from = lists.findIndex(({ id }) => id === page._zvAddToListTarget?.id);
  if (from > 0) lists.unshift(...lists.splice(from, 1));
  return listType ? [{ type: listType, id: newList, label: '➕ New list…', group: '' }, ...lists] : lists;
}

/** Offers the lists that the records can go to; tells whether there was any. */
export async function _zvAddToList(srcType: string, ids: readonly unknown[], wording?: string): Promise<boolean> {
  const given = ids.map((id) => String(id ?? '')).filter(Boolean);
  if (!given.length) {
    showToast({ kind: 'info', title: 'Select some rows first' });
    return false;
  }
  const options = await listOptions(await _zvListWriteType());
  if (!options.length) {
    showToast({ kind: 'warning', title: 'No Lists yet', msg: 'Add the Lists type in Settings → Entities — every pack includes it.' });
    return false;
  }
  const title = `Add ${wording ?? `${grouped(given.length)} selected`} to a list`;
  _etShowPickerModal(title, 'Pick a list, or start a new one. Everything on a list shows in its Related Records.', options, (option) =>
    addTo(srcType, given, option),
  );
  return true;
}

async function makeList({ type }: ListOption): Promise<ListOption | undefined> {
  const name = (await _zvAskP('Name the new list:', '', { required: true }))?.trim();
  if (!name || !isTableName(type)) return undefined;
  const answer = await ask(saveRecord, { type, record: { name, source: 'add_to_list' } });
  const id = answer.ok ? answer.record?.id || answer.id : '';
  if (id) return { type, id, label: name, group: 'List' };
  showToast({ kind: 'error', title: 'Could not create the list', msg: answer.ok ? 'no id returned' : answer.error });
  return undefined;
}

async function addTo(srcType: string, ids: string[], option: ListOption): Promise<void> {
  const list = option.id === newList ? await makeList(option) : option;
  if (!list) return;
  page._zvAddToListTarget = null;
  await _etDoAddToList(srcType, ids, list);
}

/** Links the records to a list, one after another; one that fails stops none of the others. */
export async function _etDoAddToList(srcType: string, ids: readonly string[], list: ListOption): Promise<void> {
  const { type, id: fromId, label } = list;
  if (!isTableName(type)) return;
  const rows = new Map(_getSelectionForType(srcType).items.map((row) => [row.id, row]));
  const failures: Failure[] = [];
  const status = _procStatus();
  for (const [at, toId] of ids.entries()) {
    status.step(`Adding ${grouped(at + 1)} of ${grouped(ids.length)} to ${label}…`);
    const answer = await ask(linkRecords, { type, action: 'link', fromId, toId });
    if (!answer.ok) failures.push(failureOf(srcType, rows.get(toId), toId, answer.error));
  }
  status.done();
  const linked = ids.length - failures.length;
  const which = _etWhichFailed(failures);
  if (linked)
    showToast({
      kind: 'success',
      title: `Added ${linked} to ${label}`,
      msg: `They show in its Related Records.${failures.length ? ` ${failures.length} failed.` : ''}`,
      ...which,
    });
  else showToast({ kind: 'error', title: `Could not add them to ${label}`, ...which });
  _etClearSelection(srcType);
}

export async function _etAddSelectedToList(type: string): Promise<void> {
  await _zvAddToList(type, _getSelectionForType(type).ids);
}
