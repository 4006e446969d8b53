/** The composer's own window. Nothing lies behind the composer there, so each way out of it closes the window. */
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { byId } from '../editor/dom.ts';
import { drawerId } from '../state.ts';
import { _mailCompose, blankHash } from './open.ts';

export let _zvSoloTimer = 0;

export function _zvComposeSoloCard(content: Html): HTMLElement {
  const holder = byId(drawerId) ?? document.body.appendChild(Object.assign(document.createElement('aside'), { id: drawerId }));
  holder.innerHTML = html`<div class="solo-card" role="status">${content}</div>`.text;
  holder.querySelector<HTMLElement>('.btn')?.focus();
  return holder.firstElementChild as HTMLElement;
}

const again = (): Html => button({ label: 'Write another', kind: 'line', press: call('_zvComposeSoloAgain') });

export interface SentMail {
  to: string;
  cc?: string;
  subject?: string;
  via?: string | undefined;
  filed?: boolean | undefined;
  /** What did not go with it; the window stays until that was read. */
  warning?: string | undefined;
}

export function _zvComposeSoloSent({ to, cc, subject, via, filed, warning }: SentMail): void {
  _zvComposeSoloStay();
  document.title = 'Sent — zovira';
  _zvComposeSoloCard(html`<h1><span class="ok">✓</span> Sent</h1><p>to ${to}</p>${cc && html`<p>cc ${cc}</p>`}${subject && html`<p class="mid">${subject}</p>`}
    <p class="muted">via ${via || 'email'}${filed && ' · logged on the account'}</p>${warning && html`<p class="soon">${warning}</p>`}
    <footer>${button({ label: 'Close window', kind: 'primary', press: call('_zvComposeSoloClose') })}${again()}</footer>
    <p id="zvSoloTick" class="muted sm" aria-live="off"></p>`);
  const line = byId('zvSoloTick');
  if (warning || !line) return;
  let left = 8;
  line.innerHTML =
    html`Closing in <span>${left}</span>s · <button type="button" onclick="${call('_zvComposeSoloStay')}">keep it open</button>`.text;
  _zvSoloTimer = window.setInterval(
    () => (--left > 0 ? line.firstElementChild?.replaceChildren(String(left)) : _zvComposeSoloClose()),
    1000,
  );
}

export function _zvComposeSoloStay(): void {
  clearInterval(_zvSoloTimer);
  _zvSoloTimer = 0;
  byId('zvSoloTick')?.replaceChildren();
}

export function _zvComposeSoloClose(): void {
  _zvComposeSoloStay();
  window.close();
  // A window that no script opened refuses to be closed by one.
  setTimeout(() => {
    if (on._mailCtx) return;
    _zvComposeSoloCard(
      html`<h1>Composer closed</h1><p class="muted">This window has nothing else in it — you can close it.</p><footer>${again()}</footer>`,
    );
  }, 350);
}

export function _zvComposeSoloAgain(): void {
  _zvComposeSoloStay();
  byId(drawerId)?.remove();
  document.title = 'New email — zovira';
  void _mailCompose({ mode: 'new', hash: blankHash(), to: '', title: '', companyId: '', kind: 'oneoff', source: 'popout' });
}
