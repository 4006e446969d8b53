/** The page of showing days; it comes when one is first planned or opened. */
import { rememberFocus } from '#core/page/focus-again.ts';
import { call, expose, wrap } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { iconButton, pageHead } from '#core/page/kit.ts';
import { dayHtml, decorate, refreshDay } from './day.ts';
import { newFlow, isShown, sheet } from './state.ts';
import { footer, proof, stepBody, stepsBar, titleOf } from './steps.ts';
import * as handlers from './handlers.ts';
import './flow.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

export { _sdfDay, _sdfOpenDay, refreshDay } from './day.ts';
export { _sdfOpen } from './flow.ts';

/** What is being typed stays as it is: its field comes back with the caret where it was. */
function caretKept(): () => void {
  const typed = document.activeElement;
  const at = typed instanceof HTMLInputElement && /^(?:text|search)$/.test(typed.type) ? typed.selectionStart : null;
  return () => {
    const again = document.activeElement;
    if (at !== null && again instanceof HTMLInputElement && again.id === typed?.id) again.setSelectionRange(at, at);
  };
}

function paint(): void {
  const root = document.getElementById('sdfSheet');
  if (!root) return;
  const [focus, caret] = [rememberFocus(), caretKept()];
  const { flow, day } = sheet;
  root.setAttribute('aria-label', day ? 'Showing day' : 'Create a showing day');
  if (day) root.innerHTML = dayHtml().text;
  else if (flow) {
    const close = iconButton({ label: 'Close', icon: 'close', press: call('_sdfClose') });
    const error = flow.error && html`<p class="sdf-error" role="alert">${flow.error}</p>`;
    root.innerHTML = html`${pageHead({ title: titleOf(flow), actions: close })}${!flow.result && stepsBar(flow)}
      <div class="sdf-body">${flow.result ? proof(flow.result) : stepBody(flow)}</div>${error}<footer class="sdf-foot">${footer(flow)}</footer>`.text;
  }
  if (day) decorate(root);
  focus(root);
  caret();
}
sheet.paint = paint;

/** Draws the page into its place; whoever comes back to it by the history finds it as it was, or a new day's first step. */
export function openSheet(place: HTMLElement): void {
  if (!sheet.flow && !sheet.day) {
    sheet.flow = newFlow();
    void import('./flow.ts').then(({ _sdfOpen }) => _sdfOpen());
  }
  if (!place.querySelector('#sdfSheet')) {
    place.innerHTML = html`<div id="sdfSheet" role="region"></div>`.text;
    // A home without a picture keeps the mark that stands behind it.
    place.firstElementChild!.addEventListener('error', ({ target }) => target instanceof HTMLImageElement && target.remove(), true);
  }
  paint();
}

document.addEventListener('keydown', (press) => {
  if (press.key !== 'Escape' || press.defaultPrevented || !isShown() || document.querySelector('dialog[open], :popover-open')) return;
  press.preventDefault();
  handlers._sdfClose();
});

wrap('_reRerenderPage', 'showing days', (before) => async () => {
  if (isShown()) refreshDay();
  else await before();
});
