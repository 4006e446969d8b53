import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import { backupSettings } from '../shared/routes.ts';

const id = 'backupFailed';
let told = '';

/** Tells once why no automatic backup is made, on whichever page the user is: the lack would show only when one is needed. */
export async function showFailedBackup(): Promise<void> {
  const answer = await ask(backupSettings, {});
  if (!answer.ok || answer.trouble === told) return;
  told = answer.trouble;
  if (!told) return dismissToast(id);
  const toSettings = call('_handleCmdNavigation', { page: 'config', tab: 'backup' });
  const title = 'The automatic backup failed';
  showToast({ id, kind: 'error', title, msg: told, persistent: true, actionLabel: 'Backups', onclickJs: toSettings });
}
