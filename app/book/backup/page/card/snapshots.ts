import { ask, askWith } from '#core/page/ask.ts';
import { say } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, row } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { restoreFile, restoreUpload, snapshotList, snapshotNow, type SnapshotFile, type Staged } from '../../shared/routes.ts';
import { whileStaged } from '../staged-notice.ts';
import { _bkLoadSchedule } from './schedule.ts';

const status = 'bkStatus';
const time = localFormat(undefined, { dateStyle: 'medium', timeStyle: 'medium' });
const kilobytes = (bytes: number): string => `${Math.round(bytes / 1024).toLocaleString()} KB`;
const withSettings = (): boolean => document.querySelector<HTMLInputElement>('#bkRestoreCfg')?.checked ?? true;

export async function _bkListSnapshots(): Promise<void> {
  const answer = await ask(snapshotList, {});
  const place = document.getElementById('bkSnapshots');
  if (!place) return;
  if (!answer.ok) throw new Error(answer.error);
  const { folder, snapshots } = answer;
  const rows = snapshots.length ? html`${snapshots.map(snapshotRow)}` : empty({ text: 'There is no snapshot yet.' });
  place.innerHTML = html`${rows}<p class="hint">Snapshots are kept in ${folder}</p>`.text;
}

function snapshotRow({ name, at, bytes }: SnapshotFile): Html {
  const restore = button({ label: 'Restore', small: true, press: call('_bkRestoreFile', name) });
  return row({ title: time.format(at), detail: kilobytes(bytes), actions: restore });
}

let isWriting = false;

export async function _bkToFolder(): Promise<void> {
  // Who presses twice wants one.
  if (isWriting) return;
  isWriting = true;
  say(status, 'Writing snapshot…');
  const answer = await ask(snapshotNow, { dest: 'folder' });
  isWriting = false;
  say(status, '');
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Snapshot failed', msg: answer.error });
  showToast({ kind: 'success', title: 'Snapshot saved', msg: `${answer.path} (${kilobytes(answer.bytes)})` });
  await Promise.all([_bkLoadSchedule(), _bkListSnapshots()]);
}

/** What the user has to know of a snapshot from another computer: its App Lock comes with its settings, and so does its scheduled mail. */
function tellStaged(msg: string, { asksPassphrase, keyStaged }: Staged): void {
  const more = [
    asksPassphrase && 'It will ask for the App Lock passphrase of the time when this snapshot was made.',
    keyStaged &&
      'If zovira still runs on the computer that this snapshot is from, quit it there: mail that is scheduled would leave from both.',
  ];
  showToast({ ...whileStaged, kind: 'success', title: 'Restore staged', msg: [msg, ...more].filter(Boolean).join(' ') });
}

/** Has a snapshot of the backup folder take the place of the book at the next start. */
export async function _bkRestoreFile(name: string): Promise<void> {
  const lines = [
    'This replaces your current data with the selected snapshot on the next launch.',
    'Your current database is kept as a .pre-restore copy, so this is reversible.',
  ];
  if (!(await on.showConfirm('Restore this backup?', lines, 'Restore'))) return;
  // A large snapshot takes minutes to unpack.
  say(status, 'Reading the snapshot…');
  const answer = await ask(restoreFile, { name, includeConfig: withSettings() });
  say(status, '');
  if (answer.ok) tellStaged('Quit and relaunch zovira to apply the restored backup.', answer);
  else showToast({ kind: 'error', title: 'Restore failed', msg: answer.error || 'Failed' });
}

export function _bkPickFile(): void {
  document.getElementById('bkRestoreFile')?.click();
}

/** The same for the snapshot file that the user chose on disk. */
export async function _bkRestore(): Promise<void> {
  const input = document.querySelector<HTMLInputElement>('#bkRestoreFile');
  const [file] = input?.files ?? [];
  if (!input || !file) return void showToast({ kind: 'error', title: 'Pick a snapshot', msg: 'Choose a zovira-snapshot .zip first.' });
  const includeConfig = withSettings();
  const aside = 'Your current database is set aside (kept as a .pre-restore file) and replaced by the snapshot on the next launch.';
  const lines = [
    `${aside}${includeConfig ? ' Settings are replaced immediately.' : ''}`,
    'zovira must be restarted to complete the restore.',
  ];
  const isSure = await on.showConfirm('Restore this snapshot?', lines, 'Stage restore');
  if (isSure) await upload(file, includeConfig);
  input.value = '';
}

async function upload(file: File, includeConfig: boolean): Promise<void> {
  say('bkRestoreStatus', 'Uploading snapshot…');
  const answer = await askWith(restoreUpload, { includeConfig }, file);
  say('bkRestoreStatus', '');
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Restore failed', msg: answer.error });
  const staged = `${kilobytes(answer.dbBytes)}${answer.configRestored ? ' + settings' : ''}`;
  say('bkRestoreStatus', `Restore staged (${staged}). Quit zovira and start it again to complete.`, 'ok');
  tellStaged('Quit zovira and start it again — the snapshot swaps in on launch.', answer);
}
