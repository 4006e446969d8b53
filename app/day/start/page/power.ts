/** The question before the app is shut down, and the two ways to ask the desktop shell for it. */
import { ask, noServer } from '#core/page/ask.ts';
import { serverStopped } from '#core/page/away.ts';
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, openDialog } from '#core/page/kit.ts';
import { onMac } from '#core/page/on-mac.ts';
import { bridge } from '#core/page/shell-bridge.ts';
import { quitApp, shutdown } from '../shared/quit.ts';

const patienceMs = 6000;
const closesAfterMs = 400;
const reasons = [
  'Scheduled emails, sequences and reminders do not go out.',
  'Zone activity, team sync and chat messages wait until you open it again.',
  'Your Quorvel agents stop.',
];
const inShell = (): boolean => bridge.zvQuitApp !== undefined || /\b(zovira|electron)\//i.test(navigator.userAgent);

export function _zvPowerAsk(): void {
  if (document.getElementById('zvPowerAsk')) return;
  openDialog({
    id: 'zvPowerAsk',
    title: 'Better to leave zovira open',
    body: html`<p>While it is closed:</p>
      <ul>${reasons.map((reason) => html`<li>${reason}</li>`)}</ul>
      <p id="zvPowerNote" class="late" role="alert" hidden></p>`,
    actions: [
      button({ label: 'Shut down', kind: 'danger', press: call('_zvPowerGo'), more: { id: 'zvPowerGo' } }),
      button({ label: 'Keep it open', kind: 'primary', more: { type: 'submit', value: '', autofocus: true } }),
    ],
  });
}
export { _zvPowerAsk as shutdownServer };

function showRunning(isRunning: boolean): void {
  const press = document.querySelector<HTMLButtonElement>('#zvPowerGo');
  if (!press) return;
  press.disabled = isRunning;
  press.textContent = isRunning ? 'Shutting down' : 'Shut down';
}

function isStuck(why = `zovira did not quit. Quit it from the ${onMac ? 'menu bar' : 'tray'} instead.`): void {
  const note = document.getElementById('zvPowerNote');
  if (!note) return;
  note.textContent = why;
  note.hidden = false;
  showRunning(false);
}

/** The shell asks a question of its own, which takes the place of this one. */
export function _zvPowerStay(): void {
  document.querySelector<HTMLDialogElement>('dialog#zvPowerAsk')?.close();
}

/** Stops the server alone, and closes its page. */
async function stopServer(): Promise<void> {
  const answer = await ask(shutdown, {});
  if (!answer.ok && answer.error !== noServer) return isStuck(answer.error);
  serverStopped();
  setTimeout(() => window.close(), closesAfterMs);
  // A browser leaves a page open that the user opened.
  setTimeout(() => {
    document.querySelector<HTMLDialogElement>('dialog#zvPowerAsk')?.close();
    openDialog({ id: 'zvPowerDone', title: 'zovira has stopped', body: html`<p>You can close this page.</p>` });
  }, 2 * closesAfterMs);
}

/** The shell is asked directly, for the server may be too busy to pass it on; a failure there leaves the way through the server. */
async function askShell(): Promise<boolean> {
  try {
    if (bridge.zvQuitApp) {
      await bridge.zvQuitApp();
      return true;
    }
  } catch (error) {
    console.warn('[start] the shell could not be asked:', error);
  }
  return (await ask(quitApp, {})).ok;
}

export async function _zvPowerGo(): Promise<void> {
  if (document.querySelector<HTMLButtonElement>('#zvPowerGo')?.disabled) return;
  showRunning(true);
  if (!inShell()) await stopServer();
  else if (await askShell()) setTimeout(() => isStuck(), patienceMs);
  else isStuck();
}
