/** The Lists page: every list with its links, to be copied, deleted or made from a saved view. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { button, empty, icon, openDialog, pageHead, row, tryAgain } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { linked } from '#core/page/linked.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { ListItem } from '#book/lists/shared/list.ts';
import { allLists, deleteList, type FilledList, type ListView, saveList } from '#book/lists/shared/list-routes.ts';
import { pluralLabel } from '#book/records/shared/type-label.ts';
import { byId } from '../editor/dom.ts';
import { _listCache, _listCacheAll, _listPayload, aboutList, closeDialog, listsChanged, noLists, readLists } from './saved-lists.ts';

/** The two ways to look at lists; nothing where lists have no record type. */
export function _listsTabsHtml(active: 'records' | 'links', type: string, id = 'zvListsTabs'): Html {
  if (!type) return html``;
  const tab = (key: string, label: string, title: string, press: Call): Html => {
    const isOn = key === active;
    const own = { type: 'button', class: isOn ? 'ed-page-tab ed-tab-on' : 'ed-page-tab', disabled: isOn, title, onclick: press };
    return html`<button${attributes(own)}>${label}</button>`;
  };
  return html`<div id="${id}" class="tabs keys">
    ${tab('records', 'Records', 'The list records themselves — the grid, with columns, filters and members', call('goCustomEntity', type))}
    ${tab('links', 'Links & rules', 'The same lists, showing their links, their saved-view rules, and the composer insert', call('goPanel', 'lists'))}
  </div>`;
}

/** The lists whose links show. */
const unfolded = new Set<string>();

function linksOf({ items }: FilledList): Html {
  const link = ({ name, domain, url, note, record }: ListItem): Html => {
    const [title, detail] = [name || domain, [url, note].filter(Boolean).join(' · ')];
    return record ? row({ title, detail, press: call('_openEntityPage', record.type, record.id) }) : row({ title, detail: linked(detail) });
  };
  return items.length ? lateRows(items, link) : empty({ text: 'Nothing on this list yet.' });
}

function listHtml(list: FilledList): Html {
  const { id, name, description } = list;
  const actions = html`${button({ label: 'Copy', small: true, press: call('_listsPanelCopy', id, element), more: { title: 'Its addresses, one a line' } })}
    ${button({ label: 'Delete', small: true, kind: 'danger', press: call('_listsPanelDelete', id) })}`;
  const detail = [aboutList(list), description].filter(Boolean).join(' · ');
  const head = row({ mark: icon('list'), title: name, detail, actions, press: call('_listsPanelToggle', id, element) });
  return html`${head}<div class="list-links">${unfolded.has(id) && linksOf(list)}</div>`;
}

export function _listsPanelToggle(id: string, pressed: HTMLElement): void {
  const [list, links] = [_listCache[id], pressed.closest('.li')?.nextElementSibling];
  if (!list || !links) return;
  if (!unfolded.delete(id)) unfolded.add(id);
  pressed.ariaExpanded = String(unfolded.has(id));
  links.innerHTML = unfolded.has(id) ? linksOf(list).text : '';
}

export async function _listsPanelLoad(): Promise<void> {
  const place = byId('panel-lists');
  if (!place) return;
  const [failure, named] = await Promise.all([readLists(), ask(allLists, {})]);
  const type = (named.ok ? named.lists.map((list) => list.type) : []).concat('list').find((one) => on._edtDef(one)) ?? '';
  const actions = [
    _listsTabsHtml('links', type),
    button({ label: 'List from a saved view', kind: 'primary', press: call('_listsFromView') }),
  ];
  const lists = _listCacheAll.length ? _listCacheAll.map(listHtml) : noLists();
  const body = failure ? empty({ text: failure, alert: true, action: tryAgain(call('_listsPanelLoad')) }) : lists;
  const top = byId('listsBody')?.scrollTop ?? 0;
  place.innerHTML =
    html`${pageHead({ title: 'Lists', ...(!failure && { count: _listCacheAll.length }), actions })}<div id="listsBody">${body}</div>`.text;
  byId('listsBody')?.scrollTo({ top });
}

export async function _listsPanelDelete(id: string): Promise<void> {
  const list = _listCache[id];
  if (!list || !(await showConfirm(`Delete "${list.name}"?`, [], 'Delete'))) return;
  const answer = await ask(deleteList, { id });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not delete', msg: answer.error });
  await listsChanged();
  showToast({ kind: 'success', title: 'List deleted' });
}

export async function _listsPanelCopy(id: string, pressed?: HTMLButtonElement): Promise<void> {
  const addresses = _listCache[id]?.items.flatMap(({ url }) => url || []);
  if (!addresses) return;
  if (!addresses.length) return void showToast({ kind: 'warning', title: 'Nothing to copy', msg: 'This list holds no web address.' });
  if (await copyText(addresses.join('\n'))) setTimeout(atWork(pressed, 'Copied'), 1200);
  else showToast({ kind: 'error', title: 'Copy failed' });
}

/** The views that the dialog offers. */
export let _listViews: ListView[] = [];

export async function _listsFromView(): Promise<void> {
  const failure = await readLists();
  _listViews = failure ? [] : (_listPayload?.views ?? []);
  const viewRow = ({ id, name, entityType, rules }: ListView): Html =>
    row({
      title: name,
      detail: `${pluralLabel(entityType, on._edtDef(entityType))} · ${counted(rules, 'rule')}`,
      actions: button({ label: 'Use', small: true, kind: 'line', press: call('_listsFromViewGo', id, element) }),
    });
  const none = 'No saved views yet. Filter a Contacts, Accounts or Opportunities table and save the view — then it can become a list.';
  closeDialog('zvListViewOv');
  openDialog({
    id: 'zvListViewOv',
    title: 'List from a saved view',
    width: 520,
    body: html`<p class="muted">The view’s rules become the list. It rebuilds every time you open or insert it, so it is never stale — add a customer tomorrow and they are in it.</p>
      ${_listViews.length ? _listViews.map(viewRow) : empty({ text: failure || none })}`,
    actions: button({ label: 'Cancel', press: call('_dialogClose', element) }),
  });
}

export async function _listsFromViewGo(viewId: string, pressed?: HTMLButtonElement): Promise<void> {
  const view = _listViews.find(({ id }) => id === viewId);
  if (!view) return;
  const { name, entityType, colFilters } = view;
  if (!Object.keys(colFilters ?? {}).length) return void showToast({ kind: 'error', title: 'That view has no rules to copy' });
  const rest = atWork(pressed, '…');
  const answer = await ask(saveList, { kind: 'rules', name, entityType, colFilters, viewId });
  rest();
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not create', msg: answer.error || 'Failed' });
  closeDialog('zvListViewOv');
  await listsChanged();
  showToast({ kind: 'success', title: 'List created', msg: `${answer.list.items.length} matching now — it rebuilds each time.` });
}
