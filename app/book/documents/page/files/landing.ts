import { ask } from '#core/page/ask.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { call, element, event, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep } from '#core/page/kept.ts';
import {
  button,
  empty,
  icon,
  iconButton,
  logoTile,
  openMenu,
  row,
  partHead,
  select,
  type IconKey,
  type MenuEntry,
} from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { counted } from '#core/shared/counted.ts';
import { request } from '#core/shared/route.ts';
import { companyLogo } from '#book/companies/shared/logo.ts';
import { _inboxFilesSortOrder, _zvFileWhen } from '../../shared/file-tree.ts';
import { archiveFiles, clearFiles, shelfKey, unmatchedKey, type GroupHead } from '../../shared/files.ts';
import { tell } from '../tell.ts';
import { _inboxFilesSort, _zvFilesEl, files, firstOf, showMore, stored } from './state.ts';
import { _zvFilesStrip } from './strip.ts';

/** Each logo is asked for once while the window lives. */
export const logoOf = (id: string): string => `${request(companyLogo, { id }).path}&v=${Math.floor(performance.timeOrigin)}`;

function iconOf({ key, isFolder, folderKind }: GroupHead): IconKey {
  if (isFolder) return folderKind === 'expense' ? 'dollar' : 'folder';
  if (key === shelfKey) return 'bookmark';
  if (key === unmatchedKey) return 'paperclip';
  return /^r:(?:contact|lead):/.test(key) ? 'user' : 'file';
}

export function markOf(group: GroupHead): Html {
  const { name, companyId } = group;
  if (companyId) return logoTile({ name, picture: logoOf(companyId) });
  return html`<span class="logo" style="--z:28" aria-hidden="true">${icon(iconOf(group))}</span>`;
}

/** Makes an element take files from the computer and documents from a row, where its group is a folder or the shelf. */
export function dropsOf({ key, isFolder, isOrg }: GroupHead): Record<string, unknown> {
  if (!isFolder && !isOrg) return {};
  const ondrop = isOrg ? call('_zvOrgDrop', event, element) : call('_zvFolderDrop', event, element, key.slice(2));
  return { ondrop, ondragover: call('_zvFolderDragOver', event, element), ondragleave: call('_zvFolderDragOut', element) };
}

export function groupMenuButton({ key, name, companyId, isFolder }: GroupHead): Html | false {
  return (
    Boolean(companyId || isFolder) &&
    iconButton({ label: `More for ${name}`, icon: 'more', small: true, press: call('_zvFilesGroupMenu', element, key) })
  );
}

function _zvFilesCardHtml(group: GroupHead): Html {
  const { key, name, count, latest, folderKind } = group;
  const total = folderKind === 'expense' && html`<span class="cut" data-exptotal="${key.slice(2)}"></span>`;
  return row({
    mark: markOf(group),
    title: name,
    detail: html`<span class="${!total && 'cut'}">${count ? counted(count, 'file') : 'Empty'}</span>${total}`,
    detailFigure: _zvFileWhen(latest).short,
    press: call('_inboxFilesOpenCo', key),
    actions: html`<span class="files-tools">${groupMenuButton(group)}</span>`,
    more: { 'data-gkey': key, ...dropsOf(group) },
  });
}

function sectionHtml(groups: GroupHead[], label: string, sub = ''): Html | false {
  const [first, more] = firstOf(label, groups);
  return (
    groups.length > 0 &&
    html`${partHead({ title: html`${label} <span class="muted sm">${sub}</span>` })}
    <div class="files-cards">${first.map(_zvFilesCardHtml)}</div>
    ${more > 0 && button({ label: `Show more of the other ${more.toLocaleString()}`, small: true, press: call('_zvFilesMoreGroups', label) })}`
  );
}

const orders = [
  { value: '', label: 'Newest first' },
  { value: 'az', label: 'A to Z' },
  { value: 'za', label: 'Z to A' },
  { value: 'count', label: 'Most files' },
];

function _inboxFilesCardsHtml({ byCo, order, total, sum }: NonNullable<typeof files._inboxFilesGroups>): Html {
  const archivedIds = new Set(files._zvFilesArchived);
  const sections = Object.groupBy(
    order.map((key) => byCo[key]!),
    ({ key, companyId, isFolder, isOrg }) => {
      if (companyId) return archivedIds.has(companyId) ? 'archived' : 'accounts';
      return isOrg ? 'shelf' : isFolder ? 'folders' : key === unmatchedKey ? 'unmatched' : 'records';
    },
  );
  const { shelf = [], folders = [], accounts = [], records = [], unmatched = [], archived = [] } = sections;
  const keys = (groups: GroupHead[]): string[] => groups.map(({ key }) => key);
  return html`<header class="mhead files-head">
      <h1 class="strong">Files</h1><span class="grow"></span>
      ${select({ label: 'Order', bare: true, value: _inboxFilesSort(), choices: orders, change: call('_inboxFilesSortSet', value) })}
      ${button({ label: 'Ask', icon: 'sparkle', press: call('goPanel', 'memory'), more: { title: 'Search and ask all that was written or said' } })}
      ${button({ label: 'Tidy', icon: 'wand', press: call('_zvTidyOpen'), more: { title: 'File the loose files of your Desktop or Downloads' } })}
      ${button({ label: 'New folder', icon: 'plus', press: call('_zvFolderNew') })}
      ${iconButton({ label: 'More', icon: 'more', press: call('_zvFilesPageMenu', element) })}
    </header>
    <div class="files-landing">
      ${total > 0 && _zvFilesStrip({ byCo, accounts: keys([...accounts, ...unmatched]), archived: keys(archived), sum })}
      ${sectionHtml([...shelf, ...folders], 'Folders', 'drop files on one')} ${sectionHtml(accounts, 'Accounts')}
      ${sectionHtml(records, 'People and other records', 'without an account')} ${sectionHtml(unmatched, 'Not matched')} ${sectionHtml(archived, 'Archived')}
      ${!total && empty({ text: 'No files yet. Drop one anywhere on this window; what comes by mail shows up by itself.' })}
    </div>`;
}

/** Draws the landing from the groups in hand, where it was scrolled to. */
export function drawLanding(): void {
  const [box, known] = [_zvFilesEl('inboxFiles'), files._inboxFilesGroups];
  if (!box || !known) return;
  known.order = _inboxFilesSortOrder(known.byCo, known.order, _inboxFilesSort());
  const scrollTop = box.querySelector('.files-landing')?.scrollTop ?? 0;
  const focusAgain = rememberFocus();
  if (rewrite(box, _inboxFilesCardsHtml(known))) {
    box.querySelector('.files-landing')!.scrollTop = scrollTop;
    if (document.activeElement === document.body) focusAgain(box);
  }
  void on._zvFolderTotalsAll();
}

export function _inboxFilesSortSet(mode: string): void {
  keep(stored.landing, mode);
  drawLanding();
}

export function _zvFilesMoreGroups(section: string): void {
  showMore(section);
  drawLanding();
}

export async function _zvFilesArchiveSet(companyId: string, archived: boolean): Promise<void> {
  const answer = await ask(archiveFiles, { companyId, archived });
  if (!answer.ok) return tell.failed(`Could not ${archived ? 'archive' : 'restore'} that folder`, answer.error);
  if (archived) tell.done('Folder archived', 'It moved to the Archived section. Nothing was moved or deleted on your Mac.');
  else tell.done('Folder restored', 'It is back with the other accounts.');
  await on._inboxFilesOpenCo('');
}

export async function _inboxClearAllFiles(): Promise<void> {
  const lines = [
    'This removes every email attachment from the Files repository and deletes the stored copies.',
    'The emails themselves are kept. This cannot be undone.',
  ];
  if (!(await on.showConfirm('Clear all files?', lines, 'Clear all'))) return;
  const answer = await ask(clearFiles, { all: true });
  if (answer.ok) tell.done(`Cleared ${counted(answer.cleared, 'file')}`);
  else tell.failed('Could not clear the files', answer.error);
  await on._inboxLoadFiles();
}

export function _zvFilesPageMenu(control: Element): void {
  const entries: MenuEntry[] = [
    { label: 'Add a web page to the org shelf…', icon: 'globe', run: () => on._zvWebResOpen() },
    { label: 'Open the Documents folder', icon: 'folder', run: () => on._vaultOpenFolder() },
    'line',
    { label: 'Clear all attachments…', icon: 'trash', danger: true, run: _inboxClearAllFiles },
  ];
  openMenu(control, entries, 'Files', 'end');
}

export function _zvFilesGroupMenu(control: Element, key: string): void {
  const { name = '', count = 0, companyId = '' } = files._inboxFilesGroups?.byCo[key] ?? {};
  const [id, isArchived] = [key.slice(2), files._zvFilesArchived.includes(companyId)];
  const entries: MenuEntry[] = companyId
    ? [
        { label: 'Open the account', icon: 'building', run: () => on.openCompanyById(companyId) },
        { label: isArchived ? 'Restore' : 'Archive', icon: 'archive', run: () => _zvFilesArchiveSet(companyId, !isArchived) },
      ]
    : [
        { label: 'Rename…', icon: 'pencil', run: () => on._zvFolderRename(id) },
        { label: 'Delete the folder…', icon: 'trash', danger: true, run: () => on._zvFolderDelete(id, name, count) },
      ];
  openMenu(control, entries, name, 'end');
}
