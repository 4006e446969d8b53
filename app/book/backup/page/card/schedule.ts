import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { drawInto, setValue, show, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, field, select } from '#core/page/kit.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { backupSettings, includeSynced, saveBackupSettings, type BackupSchedule, type BackupSettings } from '../../shared/routes.ts';

const choices: { value: BackupSchedule; label: string }[] = [
  { value: 'off', label: 'Off' },
  { value: 'daily', label: 'Every day' },
  { value: 'weekly', label: 'Every week' },
  { value: 'everyN', label: 'Every few days' },
];
const time = localFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

const given = () => ({
  schedule: (typed('bkSchedule') || 'off') as BackupSchedule,
  everyDays: parseInt(typed('bkEveryDays'), 10) || 3,
  keep: parseInt(typed('bkKeep'), 10) || 10,
});
let stored: ReturnType<typeof given> | undefined;

/** Reads the settings of the backups into the card. */
export async function _bkLoadSchedule(): Promise<void> {
  const settings = await ask(backupSettings, {});
  if (!settings.ok) throw new Error(settings.error);
  draw(settings);
}

/** A number that is being typed stays. */
function draw(settings: BackupSettings): void {
  stored = { schedule: settings.backupSchedule, everyDays: settings.backupEveryDays, keep: settings.backupKeep };
  for (const [id, value] of Object.entries({ bkSchedule: stored.schedule, bkEveryDays: stored.everyDays, bkKeep: stored.keep }))
    if (document.activeElement?.id !== id) setValue(id, value);
  _bkSchedToggleEvery();
  _bkRenderSchedStatus(settings);
  _bkRenderSyncLine(settings);
}

function syncLine({ paired, hub, policy, chosen, effective }: BackupSettings['synced']): Html {
  if (!paired) return html``;
  if (hub)
    return html`<p class="hint"><b>Dave Ridu data: included.</b> This install is the org’s hub, so its backup is the org’s backup.</p>`;
  const meaning = effective
    ? 'Everything the org shared with you is in the backup.'
    : 'What the org shared with you is left out — it re-syncs from the org after a restore; your own records are all here. The org key is left out too (re-pair after a restore).';
  const mayChoose = policy === 'include';
  const change = call('_bkSaveIncludeSynced');
  return html`<p class="hint">
      <b>Dave Ridu data: ${effective ? 'included' : 'excluded'}.</b> ${meaning}
      ${!mayChoose && 'Your org’s policy keeps shared data out of members’ backups.'}
    </p>
    ${mayChoose && checkbox({ label: 'include the org’s shared data', checked: chosen, change, more: { id: 'bkIncludeSynced' } })}`;
}

export function _bkRenderSyncLine({ synced }: BackupSettings): void {
  drawInto('bkSyncLine', syncLine(synced));
}

export async function _bkSaveIncludeSynced(): Promise<void> {
  const box = document.getElementById('bkIncludeSynced') as HTMLInputElement;
  const answer = await ask(includeSynced, { include: box.checked });
  if (answer.ok) return _bkRenderSyncLine(answer);
  box.checked = !box.checked;
  on.showToast({ kind: 'error', title: 'That was not saved', msg: answer.error });
}

export function _bkScheduleHtml(): Html {
  const change = call('_bkSaveSchedule');
  const number = (label: string, id: string, max: number): Html => field({ label, type: 'number', change, more: { id, min: 1, max } });
  return html`${select({ label: 'Automatic', choices, change, more: { id: 'bkSchedule' } })}
    <div id="bkEvery">${number('Days between', 'bkEveryDays', 365)}</div>
    ${number('Snapshots kept', 'bkKeep', 100)}
    <p id="bkSchedStatus" class="hint" role="status"></p>
    <div id="bkSyncLine"></div>`;
}

export function _bkSchedToggleEvery(): void {
  show('bkEvery', typed('bkSchedule') === 'everyN');
}

export async function _bkSaveSchedule(): Promise<void> {
  _bkSchedToggleEvery();
  const answer = await ask(saveBackupSettings, changedSince(stored, given()));
  if (answer.ok) return draw(answer);
  const line = document.getElementById('bkSchedStatus');
  if (line) line.innerHTML = html`<span class="late">That was not saved: ${answer.error}</span>`.text;
}

function statusOf({ backupSchedule, backupLastAt, backupKeep, backupDir, blocked }: BackupSettings): string {
  if (blocked) return `${blocked} None is made here.`;
  const where = backupDir && ` → ${backupDir}`;
  if (backupSchedule === 'off') return 'Automatic backups are off. Manual snapshots still work above.';
  if (!backupLastAt) return `On — first backup runs shortly${where}.`;
  return `Last backup: ${time.format(new Date(backupLastAt))} · keeping ${backupKeep}${where}`;
}

export function _bkRenderSchedStatus(settings: BackupSettings): void {
  const line = document.getElementById('bkSchedStatus');
  const failed = settings.trouble && html` <span class="late">The last try failed: ${settings.trouble}</span>`;
  if (line) line.innerHTML = html`${statusOf(settings)}${failed}`.text;
}
