import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import { sendReady } from '#mail/mailbox/shared/sending.ts';
import { ssoStatus } from '../shared/sso.ts';

const id = 'ssoMailEnded';
let isTold = false;

/** The mail that a company's sign-in brought ends with it. Where the new one isn't asked for, that would only show by mail that never comes. */
export async function tellNewProvider(): Promise<void> {
  if (on._zvWinFrame || on._zvSplitFrame) return;
  const status = await ask(ssoStatus, {});
  if (!status.ok) return;
  const { mailEnded, required, configured, inOrg } = status;
  const isAffected = mailEnded && !required && (configured || inOrg);
  const mailbox = isAffected ? await ask(sendReady, {}) : { ready: true };
  if (!('ready' in mailbox) || mailbox.ready === !isTold) return;
  isTold = !mailbox.ready;
  if (!isTold) return dismissToast(id);
  const toSettings = call('_handleCmdNavigation', { page: 'config', tab: 'integrations', sub: 'email' });
  const title = 'Your organization changed its sign-in';
  const msg = 'The one before brought your mail. Connect your mailbox again to go on.';
  showToast({ id, kind: 'error', title, msg, persistent: true, actionLabel: 'Mail settings', onclickJs: toSettings });
}
