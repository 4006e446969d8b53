/** The Files page between its two levels, and one group: its tree beside the viewer. */
import { ask, askAgain } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, chip, empty, iconButton, tryAgain, waitingRows } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { counted } from '#core/shared/counted.ts';
import { _zvFileKey, fileGroup, fileGroups, type FileGroup, type GroupHead } from '../../shared/files.ts';
import { addFiles, fileInput } from '../documents/actions.ts';
import { chooseFiles } from '../drop/file.ts';
import { tell } from '../tell.ts';
import { keepPane, mayLeave } from '../viewer/pane.ts';
import { _zvFolderTotalsAll, _zvFolderUpload, _zvOrgUpload } from './folders.ts';
import { drawLanding, dropsOf, groupMenuButton, logoOf, markOf } from './landing.ts';
import { _zvFilesPreview, _zvFilesSelWire, closeViewer } from './preview.ts';
import { _zvFilesEl, _zvFilesFind, _zvFilesGroupOn, files, openKey } from './state.ts';
import { _zvFilesStripDrill } from './strip.ts';
import { _inboxFilesRedraw, _inboxFilesTreeHtml } from './tree.ts';

/** An account's logo, faint behind its files. Without one on file, the server looks at the account's website once. */
function _zvFilesWatermark({ companyId, coUrl }: GroupHead): Html | false {
  if (!companyId) return false;
  const own = {
    class: 'files-mark',
    src: logoOf(companyId),
    alt: '',
    'data-fallback': coUrl && `${logoOf(companyId)}&fetch=1`,
    onerror: call('_zvFilesMarkFailed', element),
  };
  return html`<img${attributes(own)} />`;
}

export function _zvFilesMarkFailed(image: HTMLImageElement): void {
  const { fallback } = image.dataset;
  delete image.dataset['fallback'];
  if (fallback) image.src = fallback;
  else image.remove();
}

/** The other folders and the shelf, to drag a document onto. */
function targetsHtml(group: FileGroup): Html {
  const others = Object.values(files._inboxFilesGroups?.byCo ?? {}).filter(
    ({ key, isFolder, isOrg }) => (isFolder || isOrg) && key !== group.key,
  );
  const target = (other: GroupHead): Html =>
    chip({
      label: other.name,
      icon: other.isOrg ? 'bookmark' : 'folder',
      press: call('_inboxFilesOpenCo', other.key),
      more: dropsOf(other),
    });
  return html`<nav class="files-targets" aria-label="Folders; drag a document onto one to move it">${others.map(target)}</nav>`;
}

function splitHtml(group: FileGroup): Html {
  return html`<div id="zvFilesSplit" data-group="${group.key}">
    <div${attributes({ id: 'zvFilesList', ...dropsOf(group) })}>${_zvFilesWatermark(group)}<div id="zvFilesTree">${_inboxFilesTreeHtml(group)}</div>${targetsHtml(group)}</div>
    <div id="zvFilesPane">
      <div class="doc-pane" data-zvdocpane="${group.key}" data-files hidden></div>
      <div data-zvviewerhint>${group.folderKind === 'expense' ? html`<div data-expenses="${group.key.slice(2)}"></div>` : empty({ text: 'Choose a file to read it here.' })}</div>
    </div>
  </div>`;
}

function headHtml(group: FileGroup): Html {
  const { key, name, count, companyId, isFolder, isOrg, folderKind } = group;
  return html`${iconButton({ label: 'All files', icon: 'back', press: call('_inboxFilesOpenCo', '') })}${markOf(group)}
    <span class="two"><span><h1 class="cut strong">${name}</h1></span><span>${counted(count, 'file')}${folderKind === 'expense' && html`<span data-exptotal="${key.slice(2)}"></span>`}</span></span>
    ${folderKind === 'expense' && button({ label: 'Receipts', icon: 'dollar', press: call('_zvFilesCloseViewer') })}
    ${isOrg && button({ label: 'Add a web page', icon: 'globe', press: call('_zvWebResOpen') })}
    ${(companyId || isFolder || isOrg) && button({ label: 'Add files', icon: 'plus', press: call('_zvFilesAdd', key) })}${groupMenuButton(group)}`;
}

const _inboxFilesDrillHtml = (group: FileGroup): Html =>
  html`<header class="mhead files-head" id="zvFilesHead">${headHtml(group)}</header>${_zvFilesStripDrill(group)}${splitHtml(group)}`;

export function _zvFilesAdd(key: string): void {
  const { companyId, isOrg } = files._zvFilesGroups[key] ?? {};
  chooseFiles((chosen) =>
    companyId ? addFiles(chosen, 'company', companyId) : isOrg ? _zvOrgUpload(chosen) : _zvFolderUpload(key.slice(2), chosen),
  );
}

/** Shows a group's new files under the reader's eyes: what is open stays, unless it has gone. */
function follow(group: FileGroup): void {
  const head = _zvFilesEl('zvFilesHead');
  if (head) head.innerHTML = headHtml(group).text;
  const strip = _zvFilesEl('zvFilesStrip');
  if (strip) strip.outerHTML = _zvFilesStripDrill(group).text;
  for (const key of files._zvFilesSel) if (!_zvFilesFind(key)) files._zvFilesSel.delete(key);
  const open = files._zvFilesSelKey;
  if (open && !_zvFilesFind(open)) {
    // An attachment that was filed is a document now.
    const filed = group.files.find(({ emailId, idx }) => _zvFileKey({ emailId, idx }) === open);
    if (filed) void _zvFilesPreview(_zvFileKey(filed));
    else closeViewer();
  }
  _inboxFilesRedraw();
}

function drawGroup(box: HTMLElement, group: FileGroup): void {
  const isShown = box.querySelector<HTMLElement>('#zvFilesSplit')?.dataset['group'] === group.key;
  if (isShown && files._zvFilesGroups[group.key]?.folderKind === group.folderKind) {
    files._zvFilesGroups[group.key] = group;
    follow(group);
  } else {
    Object.assign(files, {
      _zvFilesGroups: { [group.key]: group },
      _zvFilesSelKey: '',
      _zvFilesSelAnchor: '',
      _zvFilesSel: new Set(),
      category: '',
    });
    box.innerHTML = _inboxFilesDrillHtml(group).text;
    _zvFilesSelWire();
  }
  void _zvFolderTotalsAll();
}

let loads = 0;

/** Draws the Files page: the group that `_inboxFilesOpenKey` names, or the landing when it has no files. */
export async function _inboxLoadFiles(): Promise<void> {
  const [own, key, box] = [++loads, openKey(), _zvFilesEl('inboxFiles')];
  if (!box) return;
  // The inbox and the Documents page each have a box, and the state here is of one.
  for (const other of document.querySelectorAll('[id=inboxFiles]'))
    if (other !== box && !other.querySelector('.editing')) other.replaceChildren();
  if (!box.childElementCount) box.innerHTML = waitingRows({ rows: 8 }).text;
  const [all, one] = await Promise.all([
    askAgain(fileGroups, { mode: on._zvUiMode() }),
    key ? ask(fileGroup, { key, mode: on._zvUiMode() }) : undefined,
  ]);
  if (own !== loads || !box.isConnected) return;
  if (!all.ok) {
    if (box.querySelector('.files-landing, #zvFilesSplit')) tell.failed('The files could not be read', all.error);
    else
      box.innerHTML = html`<header class="mhead files-head"><h1 class="strong">Files</h1></header>
        ${empty({ text: all.error, action: tryAgain(call('_inboxLoadFiles')), alert: true })}`.text;
    return;
  }
  files._inboxFilesGroups = {
    byCo: Object.fromEntries(all.groups.map((group) => [group.key, group])),
    order: all.groups.map((group) => group.key),
    total: all.total,
    sum: all.sum,
  };
  files._zvFilesArchived = all.archived;
  const shown = box.querySelector<HTMLElement>('#zvFilesSplit')?.dataset['group'];
  if (shown !== (one?.ok ? key : '') && !(await mayLeave(box.querySelector('.doc-pane')))) {
    on._inboxFilesOpenKey = shown ?? '';
    return;
  }
  if (one?.ok) return drawGroup(box, one.group);
  on._inboxFilesOpenKey = '';
  drawLanding();
}

/** Opens one group, or the landing for an empty key. */
export async function _inboxFilesOpenCo(key: string): Promise<void> {
  on._inboxFilesOpenKey = key;
  if (!_zvFilesEl('inboxFiles')) return on._inboxShowView('files');
  await _inboxLoadFiles();
}

/** Reads the files on screen again, if there are any; `reopen` draws the open one anew too. */
export async function _zvFilesReload({ reopen = false }: { reopen?: boolean } = {}): Promise<void> {
  if (_zvFilesEl('inboxFiles')) await _inboxLoadFiles();
  else if (_zvFilesGroupOn()) await on._zvCardRefresh(['doc_repository']);
  if (reopen && files._zvFilesSelKey) await _zvFilesPreview(files._zvFilesSelKey);
}

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Absent when it could not be read. */
    fileGroup?: FileGroup;
  }
}

registerSection({
  type: 'doc_repository',
  label: 'Document repository',
  desc: 'All files of the account by kind and version, with a viewer',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  fits: ['company'],
  defaultSize: { w: 12, h: 7 },
  tables: ['document', 'email', 'email_send'],
  async loadEntity({ id }) {
    const key = `c:${id}`;
    const answer = await ask(fileGroup, { key });
    if (!answer.ok && !('isEmpty' in answer)) return {};
    return {
      fileGroup: (files._zvFilesGroups[key] = answer.ok ? answer.group : { key, name: '', companyId: id, count: 0, latest: '', files: [] }),
    };
  },
  count: ({ fileGroup: group }) => group?.count || undefined,
  headerActions: ({ id }) =>
    html`${iconButton({ label: 'Add a file', icon: 'plus', small: true, press: call('_docsAdd', element) })}${fileInput('company', id)}`,
  renderEntity: ({ fileGroup: group }) => (group ? splitHtml(group) : unread('Document repository', 'doc_repository')),
  afterRender({ id }, root) {
    keepPane(root, `c:${id}`);
    _zvFilesSelWire();
  },
});
