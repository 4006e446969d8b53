import { rememberFocus } from '#core/page/focus-again.ts';
import { call, element, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { keep } from '#core/page/kept.ts';
import { button, empty, iconButton, partHead, row, select } from '#core/page/kit.ts';
import { _ZV_DOC_CATS } from '../../shared/document-category.ts';
import { kindOf } from '../../shared/file-kind.ts';
import { _formatBytes, _inboxFilesTree, _zvFileWhen, type Stack } from '../../shared/file-tree.ts';
import { _zvFileKey, type FileEntry, type FileGroup } from '../../shared/files.ts';
import { moveFiles } from '../documents/moving.ts';
import { _docIconSvg, whoOf } from '../documents/rows.ts';
import { sourceOf } from '../viewer/source.ts';
import {
  _zvFilesCat,
  _zvFilesEl,
  _zvFilesFind,
  _zvFilesGroupOn,
  _zvFilesSort,
  _zvFilesView,
  files,
  firstOf,
  showMore,
  stored,
} from './state.ts';

/** Under this type a dragged row carries its document's id. */
export const documentDrag = 'application/x-zovira-doc';

const [thisYear, months] = [new Date().getFullYear(), [...Array(12).keys()]];
/** In characters: "Dec 28" here is "28. Sept." there. */
const widestDay = Math.max(...months.map((month) => _zvFileWhen(new Date(thisYear, month, 28).toISOString()).short.length));

interface Version {
  isOlder: boolean;
  stack: Stack;
}

function rowAttributes(file: FileEntry, look: string, isOlder: boolean): Record<string, unknown> {
  const key = _zvFileKey(file);
  return {
    class: [look, isOlder && 'older', key === files._zvFilesSelKey && 'current', files._zvFilesSel.has(key) && 'selected']
      .filter(Boolean)
      .join(' '),
    title: [file.name, _zvFileWhen(file.at).full, file.subject].filter(Boolean).join('\n'),
    'data-fkey': key,
    oncontextmenu: call('_zvFilesCtx', event, key),
    ...(file.docId && { 'data-doc-id': file.docId, draggable: 'true', ondragstart: call('_zvFilesDrag', event, file.docId) }),
  };
}

function versionsButton({ isOlder, stack: { id, older } }: Version): Html | false {
  const isOpen = files._zvFilesOpenVers.has(id);
  return (
    !isOlder &&
    older.length > 0 &&
    button({ label: `${older.length} older`, small: true, press: call('_zvFilesVersions', id), more: { 'aria-expanded': String(isOpen) } })
  );
}

function _zvFileRowHtml(file: FileEntry, version: Version): Html {
  const { docId, emailId, idx = 0, companyId = '', name, size, docCategory } = file;
  const tool = docId
    ? iconButton({ label: 'Category', icon: 'tag', small: true, press: call('_zvFileCatMenu', event, docId, docCategory) })
    : emailId &&
      companyId &&
      button({ label: 'File to account', small: true, press: call('_filesFileDoc', emailId, idx, companyId, element) });
  return row({
    mark: html`<span class="num muted files-when" style="width:${widestDay}ch">${_zvFileWhen(file.at).short}</span>`,
    title: name,
    detail: [docCategory, whoOf(file), size && _formatBytes(size)].filter(Boolean).join(' · '),
    press: call('_zvFilesRowClick', event, _zvFileKey(file)),
    actions: html`<span class="files-tools">${tool}</span>${versionsButton(version)}`,
    more: rowAttributes(file, 'li can-press', version.isOlder),
  });
}

function _zvFileTileHtml(file: FileEntry, version: Version): Html {
  const { name, mime, at } = file;
  const picture = kindOf(name, mime) === 'picture' && html`<img src="${sourceOf(file).shown}" alt="" loading="lazy" draggable="false" />`;
  return html`<div${attributes(rowAttributes(file, 'files-tile', version.isOlder))}>
    <button type="button" onclick="${call('_zvFilesRowClick', event, _zvFileKey(file))}">
      <span class="files-thumb">${picture || _docIconSvg(mime, name)}</span><span class="cut mid">${name}</span><span class="num muted sm">${_zvFileWhen(at).short}</span>
    </button>${versionsButton(version)}
  </div>`;
}

const orders = [{ value: '', label: 'By date' }, ...['name', 'type', 'size'].map((order) => ({ value: order, label: `By ${order}` }))];

/** While files are selected, what can be done with them takes the place of the controls. */
function _zvFilesCtlHtml(group: FileGroup): Html {
  // What was selected in another group is not seen here, and must not be moved from here.
  const selected = files._zvFilesSel.size ? group.files.map(_zvFileKey).filter((key) => files._zvFilesSel.has(key)) : [];
  const category = _zvFilesCat(group);
  if (selected.length)
    return html`<div class="files-controls"><span class="mid">${selected.length} selected</span><span class="grow"></span>
      ${button({ label: 'Move to…', small: true, press: call('_zvFilesMoveKeys', selected) })}${button({ label: 'Clear', small: true, press: call('_zvFilesSelClear') })}</div>`;
  // The one in force stays on offer when its last document has left it: there is no other way back to all.
  const known = new Set([..._ZV_DOC_CATS, ...[category, ...group.files.map(({ docCategory }) => docCategory)].flatMap((one) => one || [])]);
  const isGrid = _zvFilesView() === 'grid';
  return html`<div class="files-controls">
    ${select({ label: 'Category', bare: true, value: category, choices: [{ value: '', label: 'All categories' }, ...known], change: call('_zvFilesChoose', 'category', value) })}
    ${select({ label: 'Order', bare: true, value: _zvFilesSort(), choices: orders, change: call('_zvFilesChoose', 'sort', value) })}<span class="grow"></span>
    ${iconButton({ label: isGrid ? 'Show as a list' : 'Show as tiles', icon: isGrid ? 'list' : 'grid', small: true, press: call('_zvFilesChoose', 'view', isGrid ? 'list' : 'grid'), more: { id: 'zvFilesView' } })}
  </div>`;
}

export function _inboxFilesTreeHtml(group: FileGroup): Html {
  const category = _zvFilesCat(group);
  const tree = _inboxFilesTree(
    group.files.filter(({ docCategory }) => !category || docCategory === category),
    _zvFilesSort(),
  );
  const isGrid = _zvFilesView() === 'grid';
  const draw = isGrid ? _zvFileTileHtml : _zvFileRowHtml;
  const stackHtml = (stack: Stack): Html =>
    html`${draw(stack.newest, { isOlder: false, stack })}${files._zvFilesOpenVers.has(stack.id) && stack.older.map((file) => draw(file, { isOlder: true, stack }))}`;
  const branches = tree.map(({ k, label, count, stacks }) => {
    const [first, more] = firstOf(`${group.key}|${k}`, stacks);
    return html`${partHead({ title: label, count })}<div class="${isGrid ? 'files-tiles' : ''}">${first.map(stackHtml)}</div>
      ${more > 0 && button({ label: `Show more of the other ${more.toLocaleString()}`, small: true, press: call('_zvFilesMore', `${group.key}|${k}`) })}`;
  });
  const none = category ? `No ${category} documents here.` : group.companyId ? 'No files on this account.' : 'No files here yet.';
  return html`${_zvFilesCtlHtml(group)}${tree.length ? branches : empty({ text: none })}`;
}

/** Draws the tree alone anew: the viewer and the account's mark stay. */
export function _inboxFilesRedraw(): void {
  const [group, tree] = [_zvFilesGroupOn(), _zvFilesEl('zvFilesTree')];
  if (!group || !tree) return;
  const focusAgain = rememberFocus();
  tree.innerHTML = _inboxFilesTreeHtml(group).text;
  if (document.activeElement === document.body) focusAgain(tree);
}

export function _zvFilesChoose(what: 'category' | 'sort' | 'view', choice: string): void {
  if (what === 'category') Object.assign(files, { category: choice, categoryIn: _zvFilesGroupOn()?.key ?? '' });
  else keep(stored[what], choice);
  _inboxFilesRedraw();
}

function toggle(set: Set<string>, key: string): void {
  if (!set.delete(key)) set.add(key);
  _inboxFilesRedraw();
}
export const _zvFilesVersions = (stackId: string): void => toggle(files._zvFilesOpenVers, stackId);
export const _zvFilesSelToggle = (key: string): void => toggle(files._zvFilesSel, key);

export function _zvFilesMore(section: string): void {
  showMore(section);
  _inboxFilesRedraw();
}

export function _zvFilesSelClear(): void {
  files._zvFilesSel.clear();
  _inboxFilesRedraw();
}

function selectUpTo(key: string): void {
  getSelection()?.removeAllRanges();
  const keys = [...(_zvFilesEl('zvFilesTree')?.querySelectorAll<HTMLElement>('[data-fkey]') ?? [])].map(({ dataset }) => dataset['fkey']!);
  const [from, to] = [keys.indexOf(files._zvFilesSelAnchor || files._zvFilesSelKey || key), keys.indexOf(key)];
  for (const one of from < 0 ? [key] : keys.slice(Math.min(from, to), Math.max(from, to) + 1)) files._zvFilesSel.add(one);
  _inboxFilesRedraw();
}

/** A plain press opens the file; with Command or Control it is selected, and with Shift all up to it are. */
export function _zvFilesRowClick(press: MouseEvent, key: string): void {
  const toggles = press.metaKey || press.ctrlKey;
  if (press.shiftKey && !toggles) return selectUpTo(key);
  files._zvFilesSelAnchor = key;
  if (toggles) _zvFilesSelToggle(key);
  else void on._zvFilesPreview(key);
}

export async function _zvFilesMoveKeys(keys: readonly string[]): Promise<void> {
  if (await moveFiles(keys.flatMap((key) => _zvFilesFind(key) ?? []))) _zvFilesSelClear();
}

export function _zvFilesDrag(drag: DragEvent, docId: string): void {
  drag.dataTransfer?.setData(documentDrag, docId);
}
