/** Saved lists of links: what the insert menu reads, the block that goes into a mail, and the dialogs that save and delete them. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { selectionGroups, type ContextItem, type Pressed } from '#core/page/context-menu.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, openDialog, row, tryAgain } from '#core/page/kit.ts';
import { refreshPanel, shownPanel } from '#core/page/panels.ts';
import { keepsTyped, showConfirm } from '#core/page/questions.ts';
import { takeOff } from '#core/page/take-off.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { ListItem } from '#book/lists/shared/list.ts';
import {
  deleteList,
  type FilledList,
  filledLists,
  type ListView,
  markInsert,
  parseLinks,
  saveList,
} from '#book/lists/shared/list-routes.ts';
import { byId, closePopover } from '../editor/dom.ts';
import { insertAtCaret, insertMenu } from '../insert/caret.ts';

export let _listPayload: { lists: FilledList[]; views: ListView[] } | undefined;
export let _listCacheAll: FilledList[] = [];
export let _listCache: { [id: string]: FilledList } = {};
/** The list that the save dialog shows. */
export let _listDraft: { id: string; items: ListItem[] } = { id: '', items: [] };

/** Reads the lists anew; gives the reason when it can't, and the last ones stay. */
export async function readLists(): Promise<string> {
  const answer = await ask(filledLists, {});
  if (!answer.ok) return answer.error;
  _listPayload = answer;
  _listCacheAll = answer.lists;
  _listCache = Object.fromEntries(answer.lists.map((list) => [list.id, list]));
  return '';
}

export async function _listsFetch(force = false): Promise<FilledList[]> {
  if (force || !_listPayload) await readLists();
  return _listCacheAll;
}

/** After a change: the cache and, when it shows, the Lists page. */
export async function listsChanged(): Promise<void> {
  await (shownPanel() === 'lists' ? refreshPanel(new Set(['list'])) : readLists());
}

function itemHtml({ name, url, domain: given, note }: ListItem): Html {
  const domain = given.trim();
  const called = (name || domain || url).trim();
  const letters = (text: string): string => text.toLowerCase().replace(/[^a-z0-9]/g, '');
  const isDerived = domain && (called === domain || letters(called) === letters(domain.split('.')[0] ?? ''));
  const label = isDerived ? domain : [called, domain].filter(Boolean).join(' — ');
  const address = url || (domain && `https://${domain}`);
  const link = address ? html`<a href="${address}" style="color:#0b57d0;text-decoration:underline">${label}</a>` : label;
  return html`<li style="font-size:13px">${link}${note && html`<span style="color:#666"> · ${note}</span>`}</li>`;
}

/** A list as every mail program shows it; empty for one without items. */
export function _listBlockHtml({ id, description, items }: FilledList): string {
  if (!items.length) return '';
  const about = description && html`<div style="font-size:12px">${description}</div>`;
  return html`<div data-zvlist="${id}" style="margin:8px 0">${about}<ul style="margin:6px 0;padding-left:20px">${items.map(itemHtml)}</ul></div>`
    .text;
}

export function _listInsert(id: string): void {
  const list = _listCache[id];
  if (!list) return;
  closePopover(insertMenu);
  const block = _listBlockHtml(list);
  if (!block) return void showToast({ kind: 'warning', title: 'That list is empty' });
  insertAtCaret('insertHTML', `${block}<br>`);
  void ask(markInsert, { id });
}

export function closeDialog(id: string): void {
  byId<HTMLDialogElement>(id)?.close();
}

/** The right button's entry for a selection that holds addresses of sites. */
export function offerAsList({ selection }: Pressed): ContextItem[] {
  const hasLinks = /[\p{L}\d]\.\p{L}{2,}/u.test(selection);
  return hasLinks
    ? [{ group: selectionGroups.keep, label: 'Save selection as list', icon: 'addlist', run: () => _listCtxSave(selection) }]
    : [];
}

/** Offers the links in a text to be saved as a list. */
export async function _listCtxSave(text: string): Promise<void> {
  const answer = await ask(parseLinks, { text });
  if (!answer.ok || !answer.items.length)
    return void showToast({ kind: 'warning', title: 'Nothing to save', msg: answer.ok ? 'There is no link in that text.' : answer.error });
  _listDraft = { id: '', items: answer.items };
  const itemRow = ({ name, domain, url }: ListItem, at: number): Html =>
    html`<div class="field"><input type="checkbox" class="chk" checked data-lk="${at}" aria-label="Keep ${domain || url}" />
      <input data-ln="${at}" value="${name}" aria-label="Name of ${domain || url}" /><span class="muted cut">${domain}</span></div>`;
  closeDialog('zvListSaveOv');
  const dialog = openDialog({
    id: 'zvListSaveOv',
    title: 'Save selection as list',
    width: 520,
    body: html`${field({ label: 'Name', more: { id: 'zvListName', autofocus: true } })}<div id="zvListRows">${answer.items.map(itemRow)}</div>`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Save list', kind: 'primary', press: call('_listSaveCommit', element) }),
    ],
  });
  keepsTyped(dialog);
}

export async function _listSaveCommit(pressed?: HTMLButtonElement): Promise<void> {
  const control = (mark: string, at: number) => document.querySelector<HTMLInputElement>(`#zvListRows [data-${mark}="${at}"]`);
  const items = _listDraft.items.flatMap((item, at) =>
    control('lk', at)?.checked === false ? [] : [{ ...item, name: control('ln', at)?.value.trim() || item.name }],
  );
  if (!items.length) return void showToast({ kind: 'warning', title: 'Nothing ticked' });
  const rest = atWork(pressed, 'Saving…');
  const answer = await ask(saveList, { id: _listDraft.id, name: typed('zvListName') || 'Untitled list', items });
  rest();
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not save', msg: answer.error || 'Save failed' });
  closeDialog('zvListSaveOv');
  await listsChanged();
  const msg = `${counted(items.length, 'site')} — see it on the Lists page, or insert it from the composer.`;
  showToast({ kind: 'success', title: 'List saved', msg });
}

export const aboutList = ({ items, insertCount }: FilledList): string =>
  counted(items.length, 'site') + (insertCount ? ` · sent ${insertCount}×` : '');

export const noLists = (): Html =>
  empty({
    text: html`<span>No lists yet. Highlight a block of links anywhere and right-click → <b>Save selection as list</b>, or paste them into Quick Capture.</span>`,
  });

export async function _listManagerOpen(): Promise<void> {
  closePopover(insertMenu);
  const failure = await readLists();
  const listRow = (list: FilledList): Html =>
    row({
      title: list.name,
      detail: aboutList(list),
      actions: button({ label: 'Delete', kind: 'danger', small: true, press: call('_listDelete', list.id, element) }),
    });
  closeDialog('zvListMgrOv');
  openDialog({
    id: 'zvListMgrOv',
    title: 'Saved lists',
    width: 600,
    body: _listCacheAll.length
      ? _listCacheAll.map(listRow)
      : failure
        ? empty({ text: failure, action: tryAgain(call('_listManagerOpen')), alert: true })
        : noLists(),
    actions: button({ label: 'Close', press: call('_dialogClose', element), more: { autofocus: true } }),
  });
}

export function _listDelete(id: string, pressed?: HTMLButtonElement): Promise<void> {
  return takeOff(id, async () => {
    if (!(await showConfirm(`Delete "${_listCache[id]?.name ?? 'this list'}"?`, [], 'Delete'))) return false;
    const rest = atWork(pressed, '…');
    const answer = await ask(deleteList, { id });
    rest();
    if (answer.ok) {
      pressed?.closest('.li')?.remove();
      await listsChanged();
    } else showToast({ kind: 'error', title: 'Could not delete', msg: answer.error });
    return answer.ok;
  });
}
