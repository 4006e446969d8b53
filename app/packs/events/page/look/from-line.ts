import { html, type Html } from '#core/page/html.ts';
import { _epType } from '../card/draft.ts';
import { senderAddress } from './view.ts';

/** The name as it stands in a mail's From line. */
export const fromName = (typed: string): string =>
  typed
    .replace(/["\\<>]/g, '')
    .replace(/\s{2,}/g, ' ')
    .trim();

/** `address` is where the event's mail comes from, where that is known. */
export function fromLine(typed: string, address: string): Html {
  const name = fromName(typed);
  if (!name) return html`<span class="late">— required</span>`;
  return html`“${name}” ${address && html`<span class="muted">&lt;${address}&gt;</span>`}`;
}

/** Shows the From line that the event's mails will carry, as its name is typed. */
export function _epFromPreview(): void {
  const [box, line] = [document.querySelector<HTMLInputElement>('#epFromName'), document.getElementById('epFromPrev')];
  if (box && line) line.innerHTML = fromLine(box.value || box.placeholder, senderAddress()).text;
}

export function _epFromTyped(typed: string): void {
  _epFromPreview();
  _epType('epFromName', typed);
}
