import { noServer } from './ask.ts';
import { call } from './handlers.ts';
import { attributes, type Call, html, type Html } from './html.ts';
import { button, iconButton } from './kit/button.ts';
import { topmost } from './kit/float.ts';
import { icon, type IconKey } from './icons/icon.ts';
import { _zvFooterEcho, endEchoOf, type NoticeKind } from './status-line.ts';

export interface ToastOptions {
  kind?: NoticeKind | 'warn';
  title: string;
  /** A second line. */
  msg?: string | Html | undefined;
  message?: string | undefined;
  body?: string | undefined;
  /** A toast with the same id takes its place. */
  id?: string;
  /** Stays until it is closed; else it goes by itself after `duration` milliseconds. */
  persistent?: boolean;
  duration?: number;
  actionLabel?: string;
  onclickJs?: Call;
  actions?: { label: string; js: Call }[];
  /** Runs once, when the user closes the toast; never when anything else does. */
  onDismiss?(): unknown;
}

const icons: Record<NoticeKind, IconKey> = { success: 'done', error: 'error', warning: 'warning', info: 'info', loading: 'loading' };
const dismissals = new Map<string, () => unknown>();
/** What a notice says that goes by itself and has no buttons. */
const plainWords = new WeakMap<Element, string>();
let made = 0;

/** The toasts stand in the topmost dialog, where they can be pressed while one is open. */
function stack(): HTMLElement {
  const found = document.getElementById('toasts') ?? Object.assign(document.createElement('section'), { id: 'toasts' });
  if (found.parentElement !== topmost()) topmost().append(found);
  return found;
}

function toastHtml(id: string, kind: NoticeKind, options: ToastOptions): Html {
  const said = options.msg ?? options.message ?? options.body;
  // The first is the browser's own word for a server that is gone.
  const message = typeof said === 'string' ? said.replace('Failed to fetch', noServer) : said;
  const { actionLabel, onclickJs, actions = [] } = options;
  const all = actionLabel && onclickJs ? [{ label: actionLabel, js: onclickJs }, ...actions] : actions;
  return html`<div${attributes({ id, class: `toast ${kind}`, role: kind === 'error' && 'alert', 'data-stays': options.persistent })}>
    ${icon(icons[kind])}
    <div class="grow">
      <div class="toast-title">${options.title}</div>
      ${message && html`<div class="toast-msg">${message}</div>`}
      ${all.length > 0 && html`<div class="acts">${all.map(({ label, js }) => button({ label, small: true, press: js }))}</div>`}
    </div>
    ${iconButton({ label: 'Close', icon: 'close', small: true, press: call('dismissToast', id, 'user') })}
  </div>`;
}

type WayOut = { label: string; js: Call } | false;
const waysOut = new Map<string, () => WayOut>();

/** A notice with these words leads to where what it lacks is set up. */
export const offerWayOut = (words: string, wayOut: () => WayOut): void => void waysOut.set(words, wayOut);

/** One stands for all that lack the same. */
function withWayOut(options: ToastOptions): ToastOptions {
  const { msg, actionLabel, actions = [] } = options;
  if (typeof msg !== 'string' || actionLabel || actions.length) return options;
  const [words = '', wayOut] = [...waysOut].find(([lacking]) => msg.includes(lacking)) ?? [];
  const offered = wayOut?.();
  return offered ? { id: `toast-${words.replace(/\W+/g, '-')}`, duration: 8000, ...options, actions: [offered] } : options;
}

/** A toast that is read or pressed stays until the pointer and the focus have left it. One that took its place has a time of its own. */
function leaveAfter(toast: Element, ms: number): void {
  setTimeout(() => {
    if (toast.matches(':hover, :focus-within')) leaveAfter(toast, 1000);
    else if (toast.isConnected) dismissToast(toast.id);
  }, ms);
}

/** What was offered for a while is offered no more once it was taken. */
function leaveWhenPressed({ target }: Event): void {
  const toast = target instanceof Element && target.closest('.acts button') && target.closest('.toast:not([data-stays])');
  if (!toast || !toast.isConnected) return;
  dismissToast(toast.id);
  endEchoOf(toast.querySelector('.toast-title')?.textContent ?? '');
}

addEventListener('click', leaveWhenPressed);

/** Whoever is writing as a notice comes writes on once it was closed. */
addEventListener('mousedown', (press) => {
  if (press.target instanceof Element && press.target.closest('.toast button')) press.preventDefault();
});

/** Pressed again and again, a button is answered by one notice: the latest one stands for those that say the same. */
function replaceSame(toast: Element, words: string): void {
  for (const other of stack().children) if (plainWords.get(other) === words) other.remove();
  plainWords.set(toast, words);
}

/** Shows a short card over the page and repeats it in the status line. Gives the id by which it can be closed. */
export function showToast(given: ToastOptions | string, kindOfText: ToastOptions['kind'] = 'info'): string {
  const options = typeof given === 'string' ? { title: given, kind: kindOfText } : withWayOut(given);
  const kind = options.kind === 'warn' ? 'warning' : (options.kind ?? 'info');
  const id = options.id ?? `toast-${++made}`;
  document.getElementById(id)?.remove();
  dismissals.delete(id);
  if (options.onDismiss) dismissals.set(id, options.onDismiss);
  const place = stack();
  place.insertAdjacentHTML('beforeend', toastHtml(id, kind, options).text);
  const isPlain = !options.persistent && !options.actionLabel && !options.actions?.length && !options.onDismiss;
  if (isPlain) replaceSame(place.lastElementChild!, toastHtml('', kind, options).text);
  if (!options.persistent) leaveAfter(place.lastElementChild!, options.duration ?? 4000);
  _zvFooterEcho(kind, options.title, options.duration);
  return id;
}

/** Says what is under way until it has ended: beside its outcome, "Writing…" would be untrue. */
export async function tellWhile<Outcome>(notice: ToastOptions, work: Promise<Outcome>): Promise<Outcome> {
  const id = showToast(notice);
  try {
    return await work;
  } finally {
    dismissToast(id);
  }
}

/** What the server tells stands in every window. Whoever closed it in one has read it. */
const readElsewhere = new BroadcastChannel('zovira-notice-read');
const titleOf = (toast: Element): string => toast.querySelector('.toast-title')?.textContent ?? '';
readElsewhere.onmessage = ({ data: { id, title } }: MessageEvent<{ id: string; title: string }>) => {
  const same = document.getElementById(id);
  if (same?.matches('.toast[data-stays]:not(.loading)') && titleOf(same) === title) dismissToast(id);
};

export function dismissToast(id: string, why?: 'user'): void {
  const toast = document.getElementById(id);
  if (!toast) return;
  const dismissed = dismissals.get(id);
  dismissals.delete(id);
  toast.classList.add('out');
  // While it fades, the second half of a double click would press its button again.
  for (const pressed of toast.querySelectorAll('button')) pressed.disabled = true;
  setTimeout(() => toast.remove(), 200);
  if (why !== 'user') return;
  if (toast.matches('[data-stays]')) readElsewhere.postMessage({ id, title: titleOf(toast) });
  try {
    dismissed?.();
  } catch (error) {
    console.error('[toast]', error);
  }
}
