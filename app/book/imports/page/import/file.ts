import { askWith } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, waitingRows } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { rowsLeftOut, type TableFile } from '#core/shared/table-file.ts';
import { _emlIsEml } from '#book/documents/shared/file-kind.ts';
import { readTable } from '../../shared/upload.ts';
import { drawTypes } from './entity.ts';
import { drawFields } from './fields.ts';
import { renderHeaderMapping, sheet } from './mapping.ts';
import { find, inFile, upload } from './state.ts';

/** The file has more rows than the map was given. */
let isCut = false;

/** Opens the computer's own choice of a file. */
export function _uploadChoose(): void {
  find<HTMLInputElement>('uploadFileInput')?.click();
}

export function handleUploadFile(input: HTMLInputElement): void {
  const file = input.files?.[0];
  if (file) takeFile(file);
}

export function _uploadDragOver(drag: DragEvent): void {
  if (!drag.dataTransfer?.types.includes('Files')) return;
  drag.preventDefault();
  find('uploadDrop')?.classList.add('drag-over');
}

export function _uploadDragLeave(drag: DragEvent): void {
  const zone = find('uploadDrop');
  if (!zone?.contains(drag.relatedTarget as Node | null)) zone?.classList.remove('drag-over');
}

export function _uploadDrop(drop: DragEvent): void {
  find('uploadDrop')?.classList.remove('drag-over');
  const [file, ...others] = drop.dataTransfer?.files ?? [];
  // The window brings mails in wherever they are dropped.
  if (!file || _emlIsEml(file.name, file.type)) return;
  drop.preventDefault();
  takeFile(file);
  if (others.length) showToast({ kind: 'info', title: `Only ${file.name} was taken`, msg: 'Bring the files in one after the other.' });
}

/** Makes a file the one to import, as a pick does. */
export function takeFile(file: File): void {
  upload._uploadFile = file;
  showFile();
  void previewUploadFile(file);
}

export function showFile(): void {
  const { _uploadFile: file } = upload;
  const [pill, name, run] = [find('uploadFilePill'), find('uploadFileName'), find<HTMLButtonElement>('uploadRunBtn')];
  if (pill) pill.hidden = !file;
  if (name) name.textContent = file?.name ?? '';
  if (run) run.disabled = !file;
}

/** Has the server read the file, shows its columns and proposes where they go. */
export async function previewUploadFile(file: File): Promise<void> {
  forgetRows();
  showSheet(waitingRows({ title: `Reading ${file.name}…`, rows: 6 }), false);
  const answer = await askWith(readTable, { name: file.name }, file);
  if (upload._uploadFile !== file) return;
  const refused = 'error' in answer ? answer.error : answer.total ? '' : `There are no rows in “${file.name}”.`;
  if (refused) return showRefusal(refused);
  const { headers, rows, above = 1, sheet = '', otherSheets = [] } = answer as TableFile;
  upload._uploadHeaders = distinct(headers, rows);
  upload._uploadAllRows = rows;
  Object.assign(inFile, { above, sheet, otherSheets });
  isCut = rowsLeftOut(answer as TableFile) > 0;
  const preview = find('uploadPreview');
  if (preview) preview.hidden = true;
  drawTypes();
  renderHeaderMapping();
  setReady(true);
}

/** What stands on the sheet while it has no columns. */
function showSheet(first: Html, isBlank: boolean): void {
  const place = find('uploadPreview');
  if (!place) return;
  place.hidden = false;
  place.classList.toggle('blank', isBlank);
  place.innerHTML = html`${sheet([])}${isBlank ? html`<div class="first">${first}</div>` : first}`.text;
}

function showRefusal(error: string): void {
  showSheet(html`<span role="alert">${error}</span>${button({ label: 'Choose another file', press: call('_uploadChoose') })}`, true);
}

/** What the screen says before there is a file. */
export function drawStart(): void {
  const choose = button({ label: 'Choose a file', kind: 'primary', press: call('_uploadChoose') });
  showSheet(
    html`<span><b class="strong">No file yet.</b> Any spreadsheet or CSV file whose first row names the columns.</span>${choose}<span class="muted">or drop it on this sheet</span>`,
    true,
  );
}

/** Names every column that holds anything, and none twice: the map knows them by their names. */
function distinct(headers: readonly string[], rows: readonly string[][]): string[] {
  const width = [headers, ...rows].reduce((most, row) => Math.max(most, row.findLastIndex((cell) => cell?.trim()) + 1), 0);
  const taken = new Set<string>();
  return Array.from({ length: width }, (_, at) => {
    const given = headers[at]?.replace(/\s+/g, ' ').trim() || `Column ${at + 1}`;
    let name = given;
    for (let count = 2; taken.has(name); count += 1) name = `${given} (${count})`;
    taken.add(name);
    return name;
  });
}

/** The rest of the rows is read when they are saved. */
export async function wholeFile(): Promise<readonly unknown[][] | string> {
  const { _uploadFile: file, _uploadAllRows: rows } = upload;
  if (!file || !isCut) return rows as unknown[][];
  const answer = await askWith(readTable, { name: file.name, whole: 1 }, file);
  return 'error' in answer ? answer.error : answer.rows;
}

/** The rows can be saved. */
function setReady(isReady: boolean): void {
  for (const id of ['uploadSaveBtn', 'uploadClearMap']) {
    const control = find(id);
    if (control) control.hidden = !isReady;
  }
}

function forgetRows(): void {
  Object.assign(upload, { _uploadHeaders: [], _uploadAllRows: [], _headerMapping: {} });
  isCut = false;
  setReady(false);
  for (const id of ['uploadMapCard', 'uploadMapStatus', 'uploadStatus', 'uploadProblems', 'uploadRun']) {
    const part = find(id);
    if (part) part.hidden = true;
  }
  drawFields();
}

/** Forgets the file; the same one can be chosen again. */
export function clearUpload(): void {
  upload._uploadFile = null;
  upload._zvSheetCur = '';
  forgetRows();
  const input = find<HTMLInputElement>('uploadFileInput');
  if (input) input.value = '';
  showFile();
  drawTypes();
  drawStart();
}
