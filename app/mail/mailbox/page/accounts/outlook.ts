import { ask } from '#core/page/ask.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { disconnectAccount, outlookStart, outlookStatus, type OutlookStatus } from '../../shared/sign-ins.ts';
import { say, show, typed } from '#core/page/form-lines.ts';
import { refreshProvider } from './provider.ts';

const status = 'cfgOutlookStatus';
const askEveryMs = 2000;
const mostAsks = 61;

export async function saveOutlookOAuth(): Promise<void> {
  say(status, 'Saving...');
  const answer = await ask(writeConfig, {
    outlookClientId: typed('cfgOutlookClientId'),
    outlookTenant: typed('cfgOutlookTenant'),
    outlookClientSecret: typed('cfgOutlookClientSecret') || null,
  });
  if (answer.ok) say(status, '✓ Saved — now click Connect Outlook', 'ok');
  else say(status, answer.error || 'Save failed', 'late');
}

async function read(): Promise<OutlookStatus | undefined> {
  const answer = await ask(outlookStatus, {});
  return 'connected' in answer ? answer : undefined;
}

export async function refreshOutlookStatus(): Promise<void> {
  const now = await read();
  if (!now) return;
  show('cfgOutlookDisconnect', now.connected);
  if (now.connected) say(status, `✓ Connected${now.account && ` as ${now.account}`}`, 'ok');
  else say(status, now.clientIdSet ? 'Not connected — click Connect Outlook' : 'Enter your client ID and Save, then Connect');
}

export async function _outlookDisconnect(): Promise<void> {
  const answer = await ask(disconnectAccount, { account: 'outlook' });
  if (!answer.ok) return say(status, answer.error, 'late');
  await Promise.all([refreshOutlookStatus(), refreshProvider()]);
  say(status, 'Disconnected. The mail that was read stays here.');
}

/** Watches the one sign-in window that may be open. */
export let _olPollIv: number | undefined;

function stop(): void {
  clearInterval(_olPollIv);
  _olPollIv = undefined;
}

export function connectOutlook(): void {
  say(status, 'Opening Microsoft sign-in...', 'soon');
  stop();
  // Who signs in once more, to another account or after a lapse, is connected all the while.
  const before = read();
  const opened = window.open(outlookStart.path, 'zvOutlookSignIn', 'width=520,height=700');
  let asks = 0;
  const own = (_olPollIv = window.setInterval(() => void look(), askEveryMs));

  async function look(): Promise<void> {
    asks += 1;
    const isClosed = opened?.closed ?? true;
    const [was, now] = isClosed ? [] : await Promise.all([before, read()]);
    const isConnected = Boolean(now?.connected && !(was?.connected && was.connectedAt === now.connectedAt));
    // Another sign-in may have begun while the server was asked.
    if (own !== _olPollIv || (!isClosed && !isConnected && asks < mostAsks)) return;
    stop();
    if (isClosed) say(status, 'Sign-in cancelled.');
    if (isConnected) opened?.close();
    await Promise.all([refreshOutlookStatus(), refreshProvider()]);
  }
}
