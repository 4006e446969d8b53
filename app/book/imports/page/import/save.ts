import { ask, askWith } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import type { ImportSummary } from '../../shared/import-log.ts';
import { startWorker } from '../../shared/run.ts';
import { resolveSheet } from '../../shared/sheet-offer.ts';
import { saveUpload, type Uploaded } from '../../shared/upload.ts';
import { run } from '../run/state.ts';
import { namesPeople, readCustomFields } from './destinations.ts';
import { setUploadEntity } from './entity.ts';
import { clearUpload, wholeFile } from './file.ts';
import { _applyHeaderMapping, mappedColumns } from './mapping.ts';
import { find, showLine, taken, upload, type Mode } from './state.ts';

export function selectUploadMode(mode: Mode): void {
  upload._uploadMode = mode;
  for (const card of document.querySelectorAll<HTMLInputElement>('input[name=uploadMode]')) card.checked = card.value === mode;
}

const counts: readonly (readonly [key: keyof ImportSummary, words: string])[] = [
  ['created', 'new'],
  ['updated', 'updated'],
  ['duplicate', 'already here'],
  ['failed', 'failed'],
];

function doubtWords({ nameless = 0, unread = 0, unclear = 0, unclearAmount = 0 }: Uploaded['doubts'] = {}): string[] {
  return [
    nameless > 0 && `${counted(nameless, 'row')} without a name left out`,
    unread > 0 && `${counted(unread, 'unreadable cell')} left out`,
    unclear > 0 && `${counted(unclear, 'date')} whose day and month are unclear`,
    unclearAmount > 0 && `${counted(unclearAmount, 'amount')} whose thousands may have been read as decimals`,
  ].filter((words) => words !== false);
}

function wordsOf({ summary, doubts }: Uploaded): string {
  const parts = counts.filter(([key]) => summary[key]).map(([key, words]) => `${summary[key].toLocaleString()} ${words}`);
  return [...parts, ...doubtWords(doubts)].join(' · ') || 'No rows';
}

/** Says over the sheet what became of a file, unless the user has gone on to another. */
function showStatus(file: File, content: Html, isFailure = false): void {
  const line = find('uploadStatus');
  if (!line || upload._uploadFile !== file) return;
  showLine('uploadStatus');
  line.classList.toggle('late', isFailure);
  line.innerHTML = content.text;
}

/** Begins an import of such records; a file that is done with does not stand in its way. */
export function _uploadBegin(type: string): void {
  if (upload._uploadFile && upload._uploadFile === taken.file) clearUpload();
  setUploadEntity(type);
}

const typesTaken = (file: File): string[] => (taken.file === file ? taken.types : []);

/** Saves the rows as records; true when they were taken. */
export async function saveUploadRows(): Promise<boolean> {
  const { _uploadFile: file, _uploadEntity: type } = upload;
  const save = find<HTMLButtonElement>('uploadSaveBtn');
  if (!file || save?.disabled) return false;
  if (save) save.disabled = true;
  showStatus(file, html`<span class="row"><span class="pulse running"></span>Saving the rows of ${file.name}…</span>`);
  const refused = await send(file, type);
  if (!refused) Object.assign(taken, { file, types: [...typesTaken(file), type] });
  if (save) save.disabled = false;
  if (refused) {
    showStatus(file, html`${refused}`, true);
    showToast({ kind: 'error', title: 'The import failed', msg: refused });
  }
  return !refused;
}

/** Gives the sentence of a refusal, or an empty text. */
async function send(file: File, type: string): Promise<string> {
  // The user may choose another type or file meanwhile.
  const [columns, offer, fillsOnly] = [mappedColumns(), upload._zvSheetCur, find<HTMLInputElement>('uploadFill')?.checked];
  const rows = await wholeFile();
  if (typeof rows === 'string') return rows;
  const records = _applyHeaderMapping(rows, columns);
  if (!records.length) return 'No column goes to a field yet, so there is nothing to save.';
  const lines = records.map((record) => JSON.stringify(record)).join('\n');
  const about = { type: tableName(type), source: file.name, total: records.length, ...(fillsOnly && { fill: 1 as const }) };
  const answer = await askWith(saveUpload, about, lines);
  if (!answer.ok) return answer.error;
  if (offer) void ask(resolveSheet, { id: offer, status: 'imported' });
  tellOutcome(file, type, answer);
  void readCustomFields();
  return '';
}

function tellOutcome(file: File, type: string, answer: Uploaded): void {
  const { name } = file;
  const { summary, logId, doubts, withoutAccount = 0 } = answer;
  const isWhole = !summary.failed && !doubts?.nameless && !doubts?.unread;
  const words = wordsOf(answer);
  const open = button({ label: 'Open the list', kind: 'quiet', press: call('goCustomEntity', type) });
  const details = button({ label: 'What became of each row', kind: 'quiet', press: call('_importLogShow', logId) });
  const bringIn = (label: string, other: string): Html => button({ label, kind: 'quiet', press: call('setUploadEntity', other) });
  const accounts =
    withoutAccount > 0 &&
    html`The company of ${counted(withoutAccount, 'person', 'people')} is not on file yet. ${bringIn('Bring in companies', 'company')}`;
  const hasPeople = typesTaken(file).some((one) => one === 'contact' || one === 'lead');
  const people =
    isAccount(type) &&
    !hasPeople &&
    namesPeople(upload._uploadHeaders) &&
    html`The list names people, too. ${bringIn('Bring in contacts', 'contact')}`;
  showStatus(file, html`${isWhole && html`<span class="ok">✓</span>`} ${words}${open}${details}${accounts}${people}`);
  showToast({
    kind: isWhole ? 'success' : 'warning',
    title: isWhole ? `Imported ${name}` : `Not all of ${name} could be saved`,
    msg: words,
  });
}

/** Saves the rows; then, as the mode says, sends the worker out for what is new. */
export async function runUpload(): Promise<void> {
  const { _uploadFile: file, _uploadMode: mode } = upload;
  if (!(await saveUploadRows()) || !file || mode === 'import') return;
  const [part, log] = [find('uploadRun'), find('uploadLog')];
  if (part) part.hidden = false;
  log?.replaceChildren();
  run.logTarget = 'uploadLog';
  const answer = await ask(startWorker, { mode });
  if (!answer.ok) showStatus(file, html`The rows are saved, but the worker did not start: ${answer.error}`, true);
}
