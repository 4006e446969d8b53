import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { ConfigChange } from '#core/shared/config.ts';
import { disconnectAccount, outlookStart, outlookStatus, type OutlookStatus } from '../../shared/sign-ins.ts';
import { say, show, typed } from '#core/page/form-lines.ts';
import { refreshProvider } from './provider.ts';

const status = 'cfgOutlookStatus';
const askEveryMs = 2000;
const mostAsks = 61;

const client = (): ConfigChange => ({
  outlookClientId: typed('cfgOutlookClientId'),
  outlookTenant: typed('cfgOutlookTenant'),
  outlookClientSecret: typed('cfgOutlookClientSecret') || null,
});

let saved = '';

export function outlookDrawn(): void {
  saved = JSON.stringify(client());
  void on._cfgShown(status, client());
}

export async function saveOutlookOAuth(): Promise<boolean> {
  say(status, 'Saving...');
  const now = client();
  const isSaved = await on._cfgSave(now, status, { saved: '✓ Saved — now click Connect Outlook' });
  if (isSaved) saved = JSON.stringify(now);
  return isSaved;
}

async function read(): Promise<OutlookStatus | undefined> {
  const answer = await ask(outlookStatus, {});
  return 'connected' in answer ? answer : undefined;
}

export async function refreshOutlookStatus(): Promise<void> {
  const now = await read();
  if (!now) return;
  show('cfgOutlookDisconnect', now.connected);
  if (now.trouble) say(status, `Your mail can’t be read: ${now.trouble}`, 'late');
  else if (now.connected) say(status, `✓ Connected${now.account && ` as ${now.account}`}`, 'ok');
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

export async function connectOutlook(): Promise<void> {
  // Microsoft is asked by the client that is stored.
  if (JSON.stringify(client()) !== saved && !(await saveOutlookOAuth())) return;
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
    if (isConnected) {
      opened?.close();
      void on._inboxFetch();
    }
    await Promise.all([refreshOutlookStatus(), refreshProvider()]);
  }
}
