/** Sections that fold, and stay as the user left them. */
import { call } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';

const storageKey = 'zovira_inbox_secopen';

/** By key; a section without an entry is as its owner draws it. */
export const _inboxSecOpen: Record<string, boolean> = {};

export function _inboxSecOpenLoad(): void {
  try {
    Object.assign(_inboxSecOpen, JSON.parse(kept(storageKey) ?? '{}'));
  } catch {
    _inboxSecOpenSave();
  }
}
_inboxSecOpenLoad();

export function _inboxSecOpenSave(): void {
  keep(storageKey, JSON.stringify(_inboxSecOpen));
}

const caret = (isOpen: boolean): string => (isOpen ? '▾' : '▸');

export function _inboxToggleSec(key: string): void {
  const [body, mark, add] = ['insec_', 'inseccaret_', 'insecadd_'].map((prefix) => document.getElementById(prefix + key));
  if (!body) return;
  _inboxSecOpenLoad();
  const opens = (_inboxSecOpen[key] = Boolean(body.hidden) || body.style.display === 'none');
  _inboxSecOpenSave();
  body.style.display = '';
  body.hidden = !opens;
  if (add) add.hidden = !opens;
  mark?.replaceChildren(caret(opens));
  mark?.closest('button')?.setAttribute('aria-expanded', String(opens));
}

/** Shows a count in a section's head; an empty value shows none. */
export function _inboxSecCount(key: string, value: number | ''): void {
  document.getElementById(`inseccount_${key}`)?.replaceChildren(String(value));
}

/** `add` stands in the head while the section is open. */
export function section(key: string, title: string, body: Html | '', add?: Html | false): Html {
  const isOpen = _inboxSecOpen[key] ?? true;
  const head = { type: 'button', 'aria-expanded': String(isOpen), onclick: call('_inboxToggleSec', key) };
  return html`<section class="rail-section">
    <h2><button${attributes(head)}>${title}<span class="num muted" id="inseccount_${key}"></span><span id="inseccaret_${key}" aria-hidden="true">${caret(isOpen)}</span></button>${add && html`<span id="insecadd_${key}" ${!isOpen && 'hidden'}>${add}</span>`}</h2>
    <div id="insec_${key}" ${!isOpen && 'hidden'}>${body}</div>
  </section>`;
}
