import { ask } from '#core/page/ask.ts';
import { say } from '#core/page/form-lines.ts';
import { call, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, checkbox, empty, row } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { restoreFile, snapshotList, snapshotNow, type SnapshotFile } from '../shared/routes.ts';

const status = 'bkStatus';
const words = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'medium' });
const kilobytes = (bytes: number): string => `${Math.round(bytes / 1024).toLocaleString()} KB`;

export async function openBackups(place: HTMLElement): Promise<void> {
  place.innerHTML = card({
    title: 'Backups',
    actions: button({ label: 'Back up now', icon: 'save', small: true, press: call('_bkToFolder') }),
    body: html`<p>A snapshot holds your records and your settings in one file. Keep a copy of it on another disk.</p>
      <div id="bkSnapshots"></div>
      <p id="${status}" class="says" role="status"></p>`,
  }).text;
  await listSnapshots();
}

async function listSnapshots(): Promise<void> {
  const answer = await ask(snapshotList, {});
  const place = document.getElementById('bkSnapshots');
  if (!place) return;
  if (!answer.ok) throw new Error(answer.error);
  const { folder, snapshots } = answer;
  const restoring = checkbox({ label: 'Restore the settings too', checked: true, more: { id: 'bkPickerCfg' } });
  const rows = html`${snapshots.map(snapshotRow)}<div class="acts">${restoring}</div>`;
  place.innerHTML = html`${snapshots.length ? rows : empty({ text: 'There is no snapshot yet.' })}<p class="hint">Snapshots are kept in ${folder}</p>`.text;
}

function snapshotRow({ name, at, bytes }: SnapshotFile): Html {
  const restore = button({ label: 'Restore', small: true, press: call('_bkRestoreFile', name) });
  return row({ title: words.format(at), detail: kilobytes(bytes), actions: restore });
}

export async function _bkToFolder(): Promise<void> {
  say(status, 'Writing snapshot…');
  const answer = await ask(snapshotNow, { dest: 'folder' });
  say(status, '');
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Snapshot failed', msg: answer.error });
  showToast({ kind: 'success', title: 'Snapshot saved', msg: `${answer.path} (${kilobytes(answer.bytes)})` });
  await listSnapshots();
}

/** Has a snapshot of the backup folder take the place of the book at the next start. */
export async function _bkRestoreFile(name: string): Promise<void> {
  const includeConfig = document.querySelector<HTMLInputElement>('#bkPickerCfg')?.checked ?? true;
  const lines = [
    'This replaces your current data with the selected snapshot on the next launch.',
    'Your current database is kept as a .pre-restore copy, so this is reversible.',
  ];
  if (!(await on.showConfirm('Restore this backup?', lines, 'Restore'))) return;
  const answer = await ask(restoreFile, { name, includeConfig });
  if (answer.ok) showToast({ kind: 'success', title: 'Restore staged', msg: 'Quit and relaunch zovira to apply the restored backup.' });
  else showToast({ kind: 'error', title: 'Restore failed', msg: answer.error || 'Failed' });
}

interface Own {
  _bkToFolder: typeof _bkToFolder;
  _bkRestoreFile: typeof _bkRestoreFile;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ _bkToFolder, _bkRestoreFile } satisfies Own);
