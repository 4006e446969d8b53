import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { say, show, typed } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { gmailAuthUrl } from '../../shared/sign-ins.ts';
import { refreshProvider } from './provider.ts';

const status = 'cfgGmailClientStatus';
const lookEveryMs = 2000;
const mostLooks = 61;

const client = () => ({ clientId: typed('cfgGmailClientId'), clientSecret: typed('cfgGmailClientSecret') });
let drawn: ReturnType<typeof client> | undefined;

export function gmailDrawn(): void {
  drawn = client();
}

/** Each sign-in brings a token with an end of its own. */
async function tokenExpiry(): Promise<string | undefined> {
  const config = await ask(readConfig, {});
  return 'error' in config ? undefined : (config.gmail?.tokenExpiry ?? '');
}

/** The client is stored first: Google calls back with a code that only it can redeem. */
export async function connectGmail(): Promise<void> {
  if (!typed('cfgGmailClientId') || !typed('cfgGmailClientSecret')) return say(status, 'Enter the client ID and its secret first.', 'late');
  say(status, 'Opening Google’s sign-in…', 'soon');
  const redirectUri = document.getElementById('cfgGmailRedirect')?.textContent ?? '';
  const saved = await ask(writeConfig, { gmail: { ...changedSince(drawn, client()), redirectUri } });
  if (!saved.ok) return say(status, saved.error, 'late');
  gmailDrawn();
  const [answer, before] = [await ask(gmailAuthUrl, {}), await tokenExpiry()];
  if (!answer.ok) return say(status, answer.error, 'late');
  window.open(answer.url, '_blank', 'noopener');
  say(status, 'Allow the access in the new tab, then come back.', 'soon');
  for (let look = 0; look < mostLooks && document.getElementById(status); look += 1) {
    await new Promise((next) => setTimeout(next, lookEveryMs));
    const now = await tokenExpiry();
    if (!now || now === before) continue;
    say(status, '✓ Connected. Your mail is being read.', 'ok');
    show('cfgGmailDisconnect', true);
    void on._inboxFetch();
    return refreshProvider();
  }
  say(status, 'Google was not connected. Try again.', 'late');
}

export async function disconnectGmail(): Promise<void> {
  const answer = await ask(writeConfig, { gmail: { refreshToken: null, accessToken: null } as object });
  if (!answer.ok) return say(status, answer.error, 'late');
  say(status, 'Disconnected. The mail that was read stays here.');
  show('cfgGmailDisconnect', false);
  await refreshProvider();
}
