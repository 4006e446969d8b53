import { ask } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, partHead } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { counted } from '#core/shared/counted.ts';
import { orgShelf, refileDocument, type Owner } from '../../shared/document.ts';
import { _zvFileHasDoc, _zvFileKey } from '../../shared/files.ts';
import { createFolder, deleteFolder, updateFolder, type FolderKind } from '../../shared/folder.ts';
import { folderExpenses, priceDocument, sumsInWords, type ExpenseField, type PricedExpense } from '../../shared/receipt.ts';
import { fileAll } from '../drop/file.ts';
import { tell } from '../tell.ts';
import { files, folderName } from './state.ts';
import { documentDrag } from './tree.ts';

async function askFolder(
  title: string,
  ok: string,
  hint: string,
  now = { name: '', kind: 'plain' },
): Promise<{ name: string; kind: FolderKind } | null> {
  const fields = [
    { key: 'name', label: 'Name', value: now.name, placeholder: 'Work expenses', required: true },
    { key: 'kind', label: 'Kind', value: now.kind, hint },
  ];
  const typed = await on._zvAskFormP(title, fields, { ok });
  return typed && { name: typed['name']?.trim() ?? '', kind: /^\s*exp/i.test(typed['kind'] ?? '') ? 'expense' : 'plain' };
}

export async function _zvFolderNew(): Promise<void> {
  const folder = await askFolder(
    'New folder',
    'Create',
    'Type "expense" to have this folder add up the receipts you put in it. Anything else is a plain folder.',
  );
  if (!folder?.name) return;
  const answer = await ask(createFolder, folder);
  if (!answer.ok) return tell.failed('Folder not created', answer.error);
  tell.done('Folder created', `${folder.name}${folder.kind === 'expense' ? ' — receipts you put in it are added up.' : ''}`);
  await on._zvFilesReload();
}

export async function _zvFolderRename(id: string): Promise<void> {
  const { name = '', folderKind: kind = 'plain' } = files._inboxFilesGroups?.byCo[`f:${id}`] ?? {};
  const folder = await askFolder('Rename folder', 'Save', '"expense" totals the receipts inside; anything else is a plain folder.', {
    name,
    kind,
  });
  if (!folder) return;
  const answer = await ask(updateFolder, { id, ...folder });
  if (!answer.ok) return tell.failed('Not renamed', answer.error);
  if (answer.warnings.length) tell.warning('Renamed', answer.warnings.join(' '));
  else tell.done('Renamed', folder.name);
  await on._zvFilesReload();
}

export async function _zvFolderDelete(id: string, name: string, n: number): Promise<void> {
  const kept = n
    ? `The ${counted(n, 'file')} in it are KEPT — nothing is removed from your Mac. They move to Unmatched, where you can re-file them.`
    : 'It is empty.';
  if (!(await on.showConfirm(`Delete the folder “${name}”?`, [kept, 'Only the folder itself goes.'], 'Delete folder'))) return;
  const answer = await ask(deleteFolder, { id });
  if (!answer.ok) return tell.failed('Not deleted', answer.error);
  tell.done('Folder deleted', answer.keptFiles ? `${counted(answer.keptFiles, 'file')} kept and moved to Unmatched.` : '');
  await on._inboxFilesOpenCo('');
}

const folderOwner = (entityId: string): Owner => ({ entityType: 'folder', entityId });

async function upload(owner: Owner, chosen: Iterable<File>, where: string, msg: string): Promise<void> {
  const all = [...chosen];
  const { length } = all.length ? await fileAll(all, owner) : [];
  if (!length) return;
  tell.done(`Added ${counted(length, 'file')}${where}`, msg);
  await on._zvFilesReload();
}
export const _zvFolderUpload = (id: string, chosen: Iterable<File>): Promise<void> =>
  upload(folderOwner(id), chosen, '', `Filed on your Mac too — zovira/Folders/${folderName(id)}.`);
export const _zvOrgUpload = (chosen: Iterable<File>): Promise<void> =>
  upload(orgShelf, chosen, ' to the org shelf', 'Zones and the composer can reach them now.');

export function _zvFolderDragOver(drag: DragEvent, target: Element): void {
  if (!drag.dataTransfer?.types.some((type) => type === 'Files' || type === documentDrag)) return;
  drag.preventDefault();
  target.classList.add('takes-file');
}

export function _zvFolderDragOut(target: Element): void {
  target.classList.remove('takes-file');
}

async function takeDrop(
  drag: DragEvent,
  target: Element,
  owner: Owner,
  onFiles: (dropped: FileList) => unknown,
  moved: [title: string, msg?: string],
): Promise<void> {
  drag.preventDefault();
  drag.stopPropagation();
  for (const marked of [target, ...document.querySelectorAll('#zvFilesList')]) _zvFolderDragOut(marked);
  const docId = drag.dataTransfer?.getData(documentDrag);
  if (!docId) return void (await (drag.dataTransfer && onFiles(drag.dataTransfer.files)));
  const answer = await ask(refileDocument, { docId, ...owner });
  if (!answer.ok) return tell.failed('Not moved', answer.error || 'The file stayed where it was.');
  if (answer.moved) tell.done(...moved);
  else tell.done('Already there');
  await on._zvFilesReload();
}
export function _zvFolderDrop(drag: DragEvent, target: Element, id: string): Promise<void> {
  return takeDrop(drag, target, folderOwner(id), (dropped) => _zvFolderUpload(id, dropped), [
    'Moved',
    `It is now in ${folderName(id)} — on your Mac too.`,
  ]);
}
export function _zvOrgDrop(drag: DragEvent, target: Element): Promise<void> {
  return takeDrop(drag, target, orgShelf, _zvOrgUpload, ['Moved to the org shelf']);
}

const expenseColumns: [field: ExpenseField, label: string][] = [
  ['payee', 'Payee'],
  ['date', 'Date'],
  ['notes', 'Notes'],
  ['amount', 'Amount'],
];

/** An amount in another currency shows which; what is typed over it alone is in the same. */
function shownIn({ currency = 'USD', ...row }: PricedExpense = {}, field: ExpenseField): string | undefined {
  const held = row[field];
  if (typeof held !== 'number') return held;
  return currency === 'USD' ? held.toFixed(2) : held.toLocaleString('en-US', { style: 'currency', currency });
}

/** Every file of an expense folder can be priced, whether or not anything was read off it. */
function expensesHtml(id: string, rows: { [docId: string]: PricedExpense }): Html {
  const documents = files._zvFilesGroups[`f:${id}`]?.files.filter(_zvFileHasDoc) ?? [];
  if (!documents.length) return empty({ text: 'Drop receipts here, and they are added up.' });
  const lines = documents.map((file) => {
    const cells = expenseColumns.map(([field, label]) => {
      const own = {
        type: field === 'date' ? 'date' : 'text',
        class: (field === 'amount' || field === 'date') && 'num',
        'aria-label': `${label} of ${file.name}`,
      };
      return html`<td><input${attributes({ ...own, value: shownIn(rows[file.docId], field), onchange: call('_zvExpSet', id, file.docId, field, value) })} /></td>`;
    });
    return html`<tr><td>${button({ label: file.name, small: true, press: call('_zvFilesPreview', _zvFileKey(file)) })}</td>${cells}</tr>`;
  });
  return html`${partHead({ title: 'Receipts' })}<table class="files-table files-expenses"><tr><th>File</th>${expenseColumns.map(([, label]) => html`<th>${label}</th>`)}</tr>${lines}</table>`;
}

export async function _zvFolderTotals(id: string): Promise<void> {
  const answer = await ask(folderExpenses, { id });
  if (!answer.ok) return;
  for (const total of document.querySelectorAll(`[data-exptotal="${CSS.escape(id)}"]`))
    rewrite(total, html`· ${sumsInWords(answer.totals)}`);
  const table = document.querySelector(`[data-expenses="${CSS.escape(id)}"]`);
  // What is being typed stays.
  if (table && !table.querySelector('input:focus')) rewrite(table, expensesHtml(id, answer.rows));
}

export async function _zvFolderTotalsAll(): Promise<void> {
  const ids = [...document.querySelectorAll<HTMLElement>('[data-exptotal]')].map(({ dataset }) => dataset['exptotal']!);
  await Promise.all(ids.map(_zvFolderTotals));
}

export async function _zvExpSet(folderId: string, docId: string, field: ExpenseField, typed: string): Promise<void> {
  const answer = await ask(priceDocument, { docId, [field]: typed });
  if (answer.ok) await _zvFolderTotals(folderId);
  else tell.failed('Not saved', answer.error || 'The change did not save.');
}
