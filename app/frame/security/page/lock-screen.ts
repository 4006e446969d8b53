import './lock-screen.css';
import { ask } from '#core/page/ask.ts';
import { expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field, icon } from '#core/page/kit.ts';
import { holdsTyped } from '#core/page/leaving.ts';
import { unlock } from '../shared/lock.ts';
import { touchId } from './touch-id.ts';

/** One passphrase opens the app for all its windows. */
const windows = new BroadcastChannel('zovira-lock');
windows.onmessage = () => reopen();

function goOn(): void {
  windows.postMessage('unlocked');
  reopen();
}

let uncover = (): void => {};

/** A server that started again has its lock drawn over the pages that were open: what is typed there goes on where it stands. */
function reopen(): void {
  if (holdsTyped()) uncover();
  else location.reload();
}

const find = (id: string): HTMLElement | null => document.getElementById(id);

function say(sentence: string): void {
  const line = find('zvLockErr');
  if (line) line.textContent = sentence;
  find('zvLockPw')
    ?.closest('.field')
    ?.classList.toggle('bad', sentence !== '');
}

/** Runs the work of a button, which waits meanwhile and says so. */
async function busy<Answer>(pressed: HTMLButtonElement | undefined, words: string, work: Promise<Answer>): Promise<Answer> {
  const label = pressed?.textContent ?? '';
  if (pressed) Object.assign(pressed, { disabled: true, textContent: words });
  try {
    return await work;
  } finally {
    if (pressed) Object.assign(pressed, { disabled: false, textContent: label });
  }
}

export async function _lockTryUnlock(pressed?: HTMLButtonElement): Promise<void> {
  const typed = find('zvLockPw') as HTMLInputElement;
  say('');
  if (!typed.value) return say('Enter your passphrase.');
  const answer = await busy(pressed, 'Unlocking…', ask(unlock, { passphrase: typed.value }));
  if (answer.ok) return goOn();
  say(answer.error);
  typed.select();
}

export async function _lockTouchId(pressed?: HTMLButtonElement): Promise<void> {
  const bridge = touchId();
  if (!bridge) return;
  say('');
  const answer = await busy(pressed, 'Waiting for Touch ID…', bridge.unlock()).catch((error: Error) => ({
    ok: false,
    cancelled: false,
    error: error.message,
  }));
  if (answer.ok) goOn();
  else if (!answer.cancelled) say(answer.error || 'Touch ID did not unlock');
}

async function offerTouchId(offer: HTMLButtonElement): Promise<void> {
  const status = await touchId()?.status();
  if (!status?.enrolled) return;
  offer.hidden = false;
  setTimeout(() => void on._lockTouchId(offer), 350);
}

/** Keys belong to the lock alone: no shortcut of the app under it runs. */
function keepKeys(lock: HTMLElement, signal: AbortSignal): void {
  const keep = (press: KeyboardEvent): void => {
    if (!lock.contains(press.target as Node) || press.ctrlKey || press.metaKey || press.altKey) press.stopImmediatePropagation();
  };
  addEventListener('keydown', keep, { capture: true, signal });
}

/** Covers the app until it is unlocked. There is no other way past it. */
export function drawLock(): void {
  if (find('zvLockOverlay')) return;
  const lock = document.createElement('dialog');
  lock.id = 'zvLockOverlay';
  lock.setAttribute('closedby', 'none');
  lock.setAttribute('aria-labelledby', 'zvLockTitle');
  const passphrase = { id: 'zvLockPw', placeholder: 'Passphrase', autofocus: true, 'aria-describedby': 'zvLockErr' };
  lock.innerHTML = html`<form novalidate>
    ${icon('lock')}
    <h1 id="zvLockTitle">zovira is locked</h1>
    <p class="muted">Your credentials are sealed at rest. Enter your App Lock passphrase.</p>
    ${field({ label: 'Passphrase', bare: true, type: 'password', more: passphrase })}
    <p id="zvLockErr" role="alert"></p>
    <footer>
      ${button({ label: 'Unlock with Touch ID', icon: 'fingerprint', more: { id: 'zvLockTouch', hidden: true } })}
      ${button({ label: 'Unlock', kind: 'primary', more: { id: 'zvLockUnlock', type: 'submit' } })}
    </footer>
  </form>`.text;
  document.body.append(lock);
  const [offer, open] = [find('zvLockTouch'), find('zvLockUnlock')] as HTMLButtonElement[];
  lock.querySelector('form')?.addEventListener('submit', (submit) => {
    submit.preventDefault();
    void on._lockTryUnlock(open);
  });
  lock.addEventListener('cancel', (cancel) => cancel.preventDefault());
  const lifted = new AbortController();
  keepKeys(lock, lifted.signal);
  lock.showModal();
  const [{ title }, told] = [document, find('pageShown')];
  const name = told?.textContent ?? '';
  // The system shows the title also where the window is covered, and a screen reader may read what was told last.
  document.title = 'zovira';
  told?.replaceChildren();
  uncover = () => {
    lifted.abort();
    lock.remove();
    document.title = title;
    told?.append(name);
  };
  if (!offer) return;
  offer.addEventListener('click', () => void on._lockTouchId(offer));
  void offerTouchId(offer);
}

interface Own {
  _lockTryUnlock: typeof _lockTryUnlock;
  _lockTouchId: typeof _lockTouchId;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ _lockTryUnlock, _lockTouchId } satisfies Own);
