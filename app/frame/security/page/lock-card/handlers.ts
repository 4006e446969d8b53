import { ask } from '#core/page/ask.ts';
import { say } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, iconButton } from '#core/page/kit.ts';
import { reloadAtOnce } from '#core/page/leaving.ts';
import { showToast } from '#core/page/toast.ts';
import { lockNow, lockState, removePassphrase, setPassphrase } from '../../shared/lock.ts';
import { touchId } from '../touch-id.ts';

const line = 'lockCardMsg';
const entered = (id: string): string => (document.getElementById(id) as HTMLInputElement | null)?.value ?? '';

/** A line for a passphrase, which can be read before it is relied on. */
function secret(label: string, id: string, autocomplete: string): Html {
  const look = iconButton({ label: 'Show what is typed', icon: 'eye', small: true, press: call('_lockReveal', element) });
  return field({ label, type: 'password', end: look, more: { id, autocomplete } });
}

const notSet = (): Html => html`<p>
    With a passphrase, zovira starts locked, and the sign-ins and keys that it stores can’t be read without it. Keep it safe: nobody can recover it.
  </p>
  <form>
    ${secret('Passphrase', 'lockNew', 'new-password')}
    <div class="acts">${button({ label: 'Turn on App Lock', kind: 'primary', more: { type: 'submit' } })}</div>
  </form>`;

const isSet = (): Html => html`<p>App Lock is on: zovira asks for your passphrase at each start.</p>
  <form>
    ${secret('Current', 'lockCur', 'current-password')} ${secret('New', 'lockNew', 'new-password')}
    <div class="acts">
      ${button({ label: 'Lock now', icon: 'lock', kind: 'primary', press: call('_lockNow') })}
      ${button({ label: 'Change passphrase', kind: 'line', more: { type: 'submit' } })}
      ${button({ label: 'Remove App Lock', kind: 'danger', press: call('_lockRemove') })}
    </div>
  </form>
  <div id="lockTouchRow"></div>`;

/** Paints the card as the lock stands now. */
export async function _lockRenderCard(): Promise<void> {
  const body = document.getElementById('lockCardBody');
  const state = await ask(lockState, {});
  if (!body) return;
  if (!state.ok) throw new Error(state.error);
  body.innerHTML = html`${state.hasPassphrase ? isSet() : notSet()}<p id="${line}" class="says" role="status"></p>`.text;
  const form = body.querySelector('form');
  form?.addEventListener('submit', (submit) => {
    submit.preventDefault();
    void on._lockSave(state.hasPassphrase);
  });
  await _lockTouchRow();
}

export function _lockReveal(pressed: HTMLElement): void {
  const input = pressed.closest('.field')?.querySelector('input');
  if (!input) return;
  input.type = input.type === 'password' ? 'text' : 'password';
  pressed.ariaPressed = String(input.type === 'text');
}

export async function _lockSave(hasCurrent: boolean): Promise<void> {
  const passphrase = entered('lockNew');
  if (!passphrase) return say(line, 'Enter a new passphrase.', 'late');
  const answer = await ask(setPassphrase, { passphrase, ...(hasCurrent && { current: entered('lockCur') }) });
  if (!answer.ok) return say(line, answer.error, 'late');
  // The finger would open the passphrase that no longer fits.
  if ((await touchId()?.status())?.enrolled) await touchId()?.enroll(passphrase);
  showToast({
    kind: 'success',
    title: hasCurrent ? 'Passphrase changed' : 'App Lock enabled',
    msg: 'zovira will start locked from now on.',
  });
  await Promise.all([on._lockRenderCard(), on._policyRulesAgain?.()]);
}

export async function _lockRemove(): Promise<void> {
  const current = entered('lockCur');
  if (!current) return say(line, 'Enter the current passphrase to remove App Lock.', 'late');
  const rules = await on._zvPolicyCheck();
  const lines = rules?.policy.requireAppLock
    ? ['The rules for this computer ask for a passphrase:', 'zovira shuts at once, until you have set a new one.']
    : ['Credentials stay encrypted at rest with the local keyfile,', 'but zovira will no longer require a passphrase to start.'];
  if (!(await on.showConfirm('Remove App Lock?', lines, 'Remove'))) return;
  const answer = await ask(removePassphrase, { current });
  if (!answer.ok) return say(line, answer.error, 'late');
  showToast({ kind: 'success', title: 'App Lock removed' });
  await Promise.all([on._lockRenderCard(), on._policyRulesAgain?.()]);
}

export async function _lockNow(): Promise<void> {
  const answer = await ask(lockNow, {});
  if (answer.ok) reloadAtOnce();
  else showToast({ kind: 'error', title: 'Lock', msg: answer.error || 'Could not lock' });
}

/** Offers Touch ID where the desktop shell has it. */
export async function _lockTouchRow(): Promise<void> {
  const place = document.getElementById('lockTouchRow');
  const status = await touchId()?.status();
  if (!place || !status) return;
  const enroll = button({ label: 'Use Touch ID', icon: 'fingerprint', kind: 'line', press: call('_lockTouchEnroll') });
  const offer = html`${secret('Passphrase', 'lockTouchPw', 'current-password')}<div class="acts">${enroll}</div>`;
  place.innerHTML = (status.enrolled ? html`<p>Touch ID opens zovira too.</p>` : offer).text;
}

export async function _lockTouchEnroll(): Promise<void> {
  const passphrase = entered('lockTouchPw');
  if (!passphrase) return say(line, 'Type your passphrase once to seal it for Touch ID.', 'late');
  const answer = await touchId()?.enroll(passphrase);
  if (!answer?.ok) return say(line, answer?.error || 'Touch ID could not be set up.', 'late');
  say(line, 'Touch ID is on for App Lock.', 'ok');
  await _lockTouchRow();
}
