/** Taking installs off the owner's list, and back. */
import { say, typed } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { removeInstall, restoreInstall, type Removed } from '../../shared/owner-routes.ts';
import { loadOwnerDashboard } from './dashboard.ts';
import { forgetInstall } from './install-table.ts';
import { ownerAsk } from './owner-ask.ts';

const fadeMs = 220;

const later = (ms: number): void => void setTimeout(() => void loadOwnerDashboard(), ms);

export async function _ownerRestoreInstall(pressed: HTMLButtonElement): Promise<void> {
  const installId = pressed.dataset['iid'];
  if (!installId) return;
  Object.assign(pressed, { disabled: true, textContent: 'Restoring…' });
  const answer = await ownerAsk(restoreInstall, { installId });
  if (!answer.ok) {
    showToast({ kind: 'error', title: 'Restore failed', msg: answer.error });
    Object.assign(pressed, { disabled: false, textContent: 'Restore' });
    return;
  }
  const { untombstoned, synced } = answer;
  const back = untombstoned ? `${installId} is back on the list. ` : 'It was not on the removed list. ';
  const rows = synced > 0 ? `${synced} usage row(s) re-synced.` : 'No usage rows came back yet — it will fill in on its next heartbeat.';
  const title = untombstoned ? 'Install restored' : 'No tombstone to lift';
  showToast({ kind: untombstoned ? 'success' : 'warning', title, msg: back + rows });
  later(700);
}

/** What the cloud kept, and other warnings. */
const trouble = ({ cloud, errors }: Removed): string =>
  [...new Set([...errors, !cloud.ok && !errors.length ? cloud.error : ''])].filter(Boolean).join('; ');

export async function _ownerRowDelete(pressed: HTMLButtonElement): Promise<void> {
  const installId = pressed.dataset['iid'];
  if (!installId) return;
  const what =
    'This purges its usage and customer rows and its transport-hub records and tombstones it so it never re-syncs. The install itself keeps working locally; it just leaves your network.';
  if (!(await on.showConfirm(`Remove install ${installId}?`, [what], 'Remove'))) return;
  pressed.disabled = true;
  const answer = await ownerAsk(removeInstall, { installId });
  pressed.disabled = false;
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Remove failed', msg: answer.error });
  const left = trouble(answer.removed);
  showToast(
    left
      ? { kind: 'warning', title: 'Removed here, but not everywhere', msg: `${installId}: ${left}` }
      : { kind: 'success', title: 'Install removed', msg: installId },
  );
  forgetInstall(installId);
  const line = pressed.closest('[role=row]');
  line?.classList.add('own-fading');
  setTimeout(() => line?.remove(), fadeMs);
}

export async function _ownerDeleteById(): Promise<void> {
  const installId = typed('ownerDelInstall');
  if (!installId) return say('ownerDelMsg', 'Enter an install id.', 'late');
  const what = 'Its local rows and transport records are deleted. This cannot be undone.';
  if (!(await on.showConfirm(`Permanently remove ${installId}?`, [what], 'Remove'))) return;
  say('ownerDelMsg', 'Removing...');
  const answer = await ownerAsk(removeInstall, { installId });
  if (!answer.ok) return say('ownerDelMsg', answer.error || 'Failed.', 'late');
  const { usageReports = 0, customers = 0, transportRecords = 0 } = answer.removed;
  const left = trouble(answer.removed);
  const done = `Removed ${usageReports} usage, ${customers} customer, ${transportRecords} transport record(s).`;
  say('ownerDelMsg', left ? `${done} Warnings: ${left}` : done, left ? 'late' : 'muted');
  later(left ? 4000 : 800);
}
