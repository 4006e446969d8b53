import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, field, openDialog, radio, select } from '#core/page/kit.ts';
import { showToast, type ToastOptions } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { isTableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { grouped } from '#core/shared/counted.ts';
import { type Standing, updateDeal } from '#book/deals/shared/deal-routes.ts';
import { closesDeal, spelledStage } from '#book/deals/shared/stages.ts';
import { bulkUpdate, type BulkUpdate } from '../../shared/bulk-routes.ts';
import { cellText, _etRowVal } from '../../shared/cell-value.ts';
import { labelOf, type Column } from '../../shared/columns.ts';
import { oneRecord } from '../../shared/record-routes.ts';
import { otherName } from '../../shared/type-definition.ts';
import { cellWriter } from '../cells/cell.ts';
import { kindOf } from '../cells/column-kind.ts';
import { rowName } from '../cells/name-cell.ts';
import { choicesOf } from '../editing/cell-edit.ts';
import { _etWhichFailed, failureOf } from './failures.ts';
import { _getColumnConfig } from '../grid/column-config.ts';
import { _getSelectionForType } from '../grid/selection.ts';
import { loadList } from '../lists/list.ts';
import { _fmKindOf } from '../fields/declared.ts';
import { wordFor } from '../types.ts';

interface BulkState {
  type: string;
  ids: string[];
  items: AnyRecord[];
  availableFields: string[];
  readonlyFields: Set<string>;
  columns: Column[];
}
export let _bulkState: BulkState | null = null;
const rowsShown = 5;

function find<Kind extends HTMLElement>(id: string): Kind | null {
  return document.getElementById(id) as Kind | null;
}

/** The fields that can be written, those of the grid first. */
function fieldChoices({ availableFields, readonlyFields, columns }: BulkState): { value: string; label: string }[] {
  const byKey = new Map(columns.map((column) => [column.key, column]));
  const writable = availableFields.filter((key) => !readonlyFields.has(key));
  const named = writable.map((key) => ({ key, label: byKey.get(key)?.label || labelOf(key), visible: byKey.get(key)?.visible ?? false }));
  named.sort((a, b) => Number(b.visible) - Number(a.visible) || a.label.localeCompare(b.label));
  const choices = named.map(({ key, label, visible }) => ({ value: key, label: `${label} (${key})${visible ? '' : ' — hidden'}` }));
  return [{ value: '', label: '— Select a field —' }, ...choices];
}

function bodyOf(state: BulkState): Html {
  const { type, ids } = state;
  const preview = call('_bulkPreview');
  return html`<p id="bulkUpdateSubtitle" class="muted">${grouped(ids.length)} ${wordFor(type, ids.length)} selected</p>
    ${select({ label: 'Field', choices: fieldChoices(state), change: preview, more: { id: 'bulkFieldSelect' } })}
    <div class="row bulk-mode">${radio({ label: 'Set to', name: 'bulkMode', value: 'set', checked: true, change: preview })}${radio({ label: 'Clear', name: 'bulkMode', value: 'clear', change: preview })}</div>
    <div id="bulkValue">${field({ label: 'Value', input: preview, more: { id: 'bulkValueInput' } })}</div>
    <div id="bulkStatus" hidden></div>
    <div id="bulkPreview"></div>
    <p id="bulkUpdateError" class="late" role="alert" hidden></p>`;
}

/** A row holds what its columns show alone: of any other field it would say that nothing stands there. */
async function whole(type: string, row: AnyRecord): Promise<AnyRecord> {
  const answer = isTableName(type) ? await ask(oneRecord, { type, id: row.id }) : undefined;
  return answer?.ok ? answer.record : row;
}

/** Asks for one field and the value that all ticked records get. */
export async function openBulkUpdate(type: string): Promise<void> {
  const { ids, items } = _getSelectionForType(type);
  if (!ids.length) return void showToast({ kind: 'error', title: 'No rows selected', msg: 'Pick at least one row first.' });
  // An import or a campaign may have brought fields since the list was opened.
  const [config, ...first] = await Promise.all([_getColumnConfig(type, true), ...items.slice(0, rowsShown).map((row) => whole(type, row))]);
  const { columns, availableFields: all, readonlyFields = [], bulkFields = all } = config;
  // Nobody on a new list has a status yet, and it is what most lists are given.
  const availableFields = bulkFields.filter((field) => all.includes(field) || field === 'status');
  _bulkState = {
    type,
    ids,
    items: [...first, ...items.slice(rowsShown)],
    availableFields,
    readonlyFields: new Set(readonlyFields),
    columns,
  };
  openDialog({
    id: 'bulkUpdateModal',
    title: 'Edit field',
    width: 460,
    body: bodyOf(_bulkState),
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      html`<button${attributes({ type: 'button', id: 'bulkUpdateApplyBtn', class: 'btn primary', onclick: call('applyBulkUpdate') })}>Update <span id="bulkUpdateApplyCount">${grouped(ids.length)}</span></button>`,
    ],
  });
  _bulkPreview();
}

export function closeBulkUpdateModal(): void {
  find<HTMLDialogElement>('bulkUpdateModal')?.close();
}

/** Whether one of the listed values is still to be chosen. */
function lacksChoice(): boolean {
  return chosen().mode === 'set' && find<HTMLSelectElement>('bulkStatusSelect')?.value === '';
}

function chosen(): Omit<BulkUpdate, 'type' | 'ids'> {
  const mode = document.querySelector<HTMLInputElement>('input[name=bulkMode]:checked')?.value === 'clear' ? 'clear' : 'set';
  const value = find<HTMLSelectElement>('bulkStatusSelect')?.value ?? find<HTMLInputElement>('bulkValueInput')?.value ?? '';
  return { field: find<HTMLSelectElement>('bulkFieldSelect')?.value ?? '', mode, value };
}

/** A contact's status and a deal's stage are chosen among their words. */
function offerChoices(type: string, field: string, mode: string): void {
  const known = choicesOf({ type, field });
  const place = find('bulkStatus');
  const typed = find('bulkValue');
  if (!place || !typed) return;
  if (known && !place.childElementCount) {
    place.innerHTML = select({
      label: 'Value',
      // None is chosen yet: the first would send every deal back to where deals begin.
      choices: [{ value: '', label: '— Select a value —' }, ...known.filter(Boolean).map((value) => ({ value, label: value }))],
      change: call('_bulkPreview'),
      more: { id: 'bulkStatusSelect' },
    }).text;
  } else if (!known) place.replaceChildren();
  place.hidden = !known || mode === 'clear';
  typed.hidden = known !== undefined || mode === 'clear';
}

/** Shows what the first of the ticked records hold now and would hold. */
export function _bulkPreview(): void {
  const place = find('bulkPreview');
  if (!place || !_bulkState) return;
  const { type, ids, items } = _bulkState;
  offerChoices(type, chosen().field, chosen().mode);
  const { field: key, mode, value } = chosen();
  const declared = _fmKindOf(type, key);
  const write = cellWriter(key, kindOf(key, items, declared), undefined, declared);
  const one = (row: AnyRecord): Html => {
    const other = otherName(type, key);
    const held = cellText(_etRowVal(row, key)) ? write(row) : other && cellText(_etRowVal(row, other));
    return html`<div><dt class="cut">${rowName(type, row)}</dt><dd class="bulk-change"><span class="cut muted">${held || '∅'}</span> <span class="cut">→ ${mode === 'clear' || !value ? '∅' : value}</span></dd></div>`;
  };
  const rest = ids.length - rowsShown;
  place.innerHTML = html`${key && !lacksChoice() && html`<dl class="facts">${items.slice(0, rowsShown).map(one)}</dl>`}
    <p class="muted sm">${key && rest > 0 && `and ${grouped(rest)} more of `}<span id="bulkPreviewTotal">${grouped(ids.length)}</span> in all</p>`.text;
}

function showError(text = ''): void {
  const line = find('bulkUpdateError');
  if (!line) return;
  line.textContent = text;
  line.hidden = !text;
}

/** Gives each record back what it held; those that held the same go together. */
async function putBack(type: TableName, field: string, held: readonly { id: string; was: string }[]): Promise<void> {
  let failed = 0;
  for (const [value, those] of Map.groupBy(held, ({ was }) => was)) {
    const ids = those.map(({ id }) => id);
    const answer = await ask(bulkUpdate, { type, ids, field, mode: value ? 'set' : 'clear', value });
    failed += answer.ok ? answer.failed : ids.length;
  }
  if (failed) showToast({ kind: 'error', title: `${grouped(failed)} could not be put back` });
  await loadList(type);
}

/** Takes deals back to where each of them stood, as if they had never left. */
async function moveBack(moved: readonly { id: string; stood: Standing }[], from: string): Promise<void> {
  let failed = 0;
  for (const { id, stood } of moved) if (!(await ask(updateDeal, { action: 'update', oppId: id, updates: stood, from })).ok) failed += 1;
  if (failed) showToast({ kind: 'error', title: `${grouped(failed)} could not be put back` });
  await loadList('opportunity');
}

async function send({ type, ids, items }: BulkState): Promise<void> {
  const change = chosen();
  if (!change.field) return showError('✗ Choose a field first.');
  if (lacksChoice()) return showError('✗ Choose a value first.');
  const { field: key, mode, value } = change;
  // Asked once for all of them.
  const reason = mode === 'set' && closesDeal(type, key, '', value) ? await on._oppReasonAsk(value) : '';
  if (reason === null) return;
  const why = reason && { why: on._oppReasonFields(value, reason) };
  const answer = isTableName(type) ? await ask(bulkUpdate, { type, ids, ...change, ...why }) : undefined;
  if (!answer?.ok) return showError(`✗ ${answer?.error ?? 'The records could not be changed.'}`);
  const { succeeded, total, failed, results } = answer;
  const failures = results.flatMap(({ ok, error = '' }, at) => (ok ? [] : failureOf(type, items[at], ids[at], error)));
  const said: ToastOptions = {
    kind: failed ? 'warning' : 'success',
    title: `Updated ${grouped(succeeded)} / ${grouped(total)}`,
    msg: failed ? `${grouped(failed)} failed` : '',
  };
  const held = results.flatMap(({ was }, at) => (was === undefined ? [] : { id: ids[at]!, was }));
  const moved = results.flatMap(({ stood }, at) => (stood ? { id: ids[at]!, stood } : []));
  // What follows a new status, such as the end of a sequence, would not come back with it.
  const canPutBack = held.length > 0 && held.length === succeeded && !choicesOf({ type, field: key });
  const { actionLabel: label, onclickJs: js, duration } = _etWhichFailed(failures);
  const which = label && js ? { actions: [{ label, js }], duration } : {};
  if (moved.length) offerUndo({ ...said, ...which }, () => moveBack(moved, spelledStage(value)));
  else if (canPutBack && isTableName(type)) offerUndo({ ...said, ...which }, () => putBack(type, key, held));
  else showToast({ ...said, ...which });
  closeBulkUpdateModal();
  await loadList(type);
}

export async function applyBulkUpdate(): Promise<void> {
  const apply = find<HTMLButtonElement>('bulkUpdateApplyBtn');
  if (!_bulkState || !apply) return;
  const label = apply.innerHTML;
  showError();
  apply.disabled = true;
  apply.textContent = 'Updating…';
  await send(_bulkState).finally(() => {
    apply.disabled = false;
    apply.innerHTML = label;
  });
}
