/** Making, renaming and deleting folders of mail and groups of companies. */
import { needed } from '#core/page/form-lines.ts';
import { agree } from '#core/page/agree.ts';
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { folderKey } from '../../shared/bucket.ts';
import { assignGroup, changeFolders, changeGroups } from '../../shared/routes.ts';
import { inbox } from '../state.ts';
import { below, closePopover, nameForm, openPopover } from './popover.ts';

const popId = 'zvGroupPop';
const creating = (): (() => void) => atWork(document.querySelector<HTMLButtonElement>(`#${popId} .btn.primary`), 'Creating…');
const failed = (title: string, msg: string): void => void showToast({ kind: 'error', title, msg });

export function _zvGroupPop(x: number, y: number, title: string, content: Html): HTMLElement {
  return openPopover(popId, { clientX: x, clientY: y }, title, html`<h3>${title}</h3>${content}`);
}

function popAt({ clientX, clientY }: ReturnType<typeof below>, title: string, content: Html): void {
  _zvGroupPop(clientX, clientY, title, content);
}

/** Asks for the name of a new folder; with `moving`, the row of that message goes there. */
export function _inboxFolderNew(press?: MouseEvent, moving = ''): void {
  const form = nameForm({ id: 'zvFldName', label: 'Folder name', longest: 60, ok: 'Create', save: call('_inboxFolderCreate', moving) });
  popAt(below(press, 200, 120), 'New folder', form);
}

export async function _inboxFolderCreate(moving = ''): Promise<void> {
  const name = needed('zvFldName');
  if (!name) return;
  const rest = creating();
  const answer = await ask(changeFolders, { action: 'create', name });
  rest();
  if (!answer.ok) return failed('Create failed', answer.error);
  inbox._inboxFolders = answer.folders;
  closePopover(popId);
  if (moving && answer.folder) return on._zvCtxFolderMove(moving, answer.folder.id);
  if (answer.folder) Object.assign(inbox, { _inboxBox: 'folders', _inboxSel: folderKey(answer.folder.id) });
  await on.loadInboxPage();
}

export function _inboxFolderRename(press: MouseEvent | undefined, id: string, name: string): void {
  const form = nameForm({
    id: 'zvFldRen',
    label: 'Folder name',
    value: name,
    longest: 60,
    ok: 'Save',
    save: call('_inboxFolderRenameGo', id),
  });
  popAt(below(press, 300, 140), 'Rename folder', form);
}

export async function _inboxFolderRenameGo(id: string): Promise<void> {
  const name = needed('zvFldRen');
  if (!name) return;
  const answer = await ask(changeFolders, { action: 'rename', id, name });
  if (!answer.ok) return failed('Rename failed', answer.error);
  inbox._inboxFolders = answer.folders;
  closePopover(popId);
  await on.loadInboxPage();
}

export async function _inboxFolderDelete(id: string): Promise<void> {
  closePopover(popId);
  if (!(await agree('Delete this folder? Its mail returns to the normal company/Unmatched buckets (nothing is deleted).', 'Delete')))
    return;
  const answer = await ask(changeFolders, { action: 'delete', id });
  if (!answer.ok) return failed('Delete failed', answer.error);
  inbox._inboxFolders = answer.folders;
  if (inbox._inboxSel === folderKey(id)) inbox._inboxSel = '';
  await on.loadInboxPage();
  showToast({ kind: 'success', title: 'Folder deleted', msg: `${counted(answer.released ?? 0, 'message')} released.` });
}

/** Asks for the name of a new group; with `companyId`, that company goes there. */
export function _inboxGroupNew(press?: MouseEvent, companyId = ''): void {
  const form = nameForm({ id: 'zvGrpNewName', label: 'Group name', longest: 40, ok: 'Create', save: call('_inboxGroupCreate', companyId) });
  popAt(below(press, 200, 120), 'New group', form);
}

export async function _inboxGroupCreate(companyId = ''): Promise<void> {
  const name = needed('zvGrpNewName');
  if (!name) return;
  const rest = creating();
  const answer = await ask(changeGroups, { action: 'create', name, kind: 'entity' });
  rest();
  if (!answer.ok) return failed('Create failed', answer.error);
  Object.assign(inbox, { _inboxGroups: answer.groups, _inboxFolders: answer.folders });
  closePopover(popId);
  if (companyId && answer.group) {
    showToast({ kind: 'success', title: 'Group created' });
    return _inboxGroupAssign(companyId, answer.group.id);
  }
  if (answer.group) inbox._inboxBox = `grp:${answer.group.id}`;
  await on.loadInboxPage();
  showToast({ kind: 'success', title: 'Group created', msg: 'Assign companies with the folder button on any company row.' });
}

export function _inboxGroupPick(press: MouseEvent | undefined, companyId: string): void {
  if (!inbox._inboxGroups.length) return _inboxGroupNew(press, companyId);
  const current = inbox._inboxBuckets.findLast((bucket) => bucket.companyId === companyId)?.group;
  const choice = ({ id, name }: { id: string; name: string }): Html =>
    html`<button type="button" class="${id === current ? 'on' : ''}" onclick="${call('_inboxGroupAssign', companyId, id)}">${id === current && '✓ '}${name}</button>`;
  const choices = html`<div class="inb-choices">
    ${[...inbox._inboxGroups, { id: '', name: 'No group' }].map(choice)}
    <hr />
    <button type="button" onclick="${call('_inboxGroupNew', event, companyId)}">+ New group…</button>
  </div>`;
  popAt(below(press, 200, 140), 'Group', choices);
}

/** The row moves at once; the load afterwards shows where the server has it. */
export async function _inboxGroupAssign(companyId: string, groupId: string): Promise<void> {
  closePopover(popId);
  for (const bucket of inbox._inboxBuckets) if (bucket.companyId === companyId) bucket.group = groupId;
  on._inboxRender();
  const answer = await ask(assignGroup, { companyId, groupId });
  if (!answer.ok) failed('Assign failed', answer.error);
  await on.loadInboxPage();
}

export function _inboxGroupRename(press: MouseEvent | undefined, id: string): void {
  const group = inbox._inboxGroups.find((one) => one.id === id);
  if (!group) return;
  const save = call('_inboxGroupRenameGo', id);
  const form = nameForm({ id: 'zvGrpRenName', label: 'Group name', value: group.name, longest: 40, ok: 'Save', save });
  popAt(below(press, 300, 140), 'Rename group', form);
}

export async function _inboxGroupRenameGo(id: string): Promise<void> {
  const name = needed('zvGrpRenName');
  if (!name) return;
  const answer = await ask(changeGroups, { action: 'rename', id, name });
  if (!answer.ok) return failed('Rename failed', answer.error);
  inbox._inboxGroups = answer.groups;
  closePopover(popId);
  on._inboxRender();
}

export async function _inboxGroupDelete(id: string): Promise<void> {
  if (!(await agree('Delete this group? Its companies return to the main Companies view (no mail is touched).', 'Delete'))) return;
  const answer = await ask(changeGroups, { action: 'delete', id });
  if (!answer.ok) return failed('Delete failed', answer.error);
  Object.assign(inbox, { _inboxGroups: answer.groups, _inboxBox: 'business' });
  await on.loadInboxPage();
  showToast({ kind: 'success', title: 'Group deleted', msg: `${counted(answer.released ?? 0, 'company', 'companies')} released.` });
}
