import { call, element } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { keep, kept } from '#core/page/kept.ts';
import { _INTRO_COPY, hints } from './intro-copy.ts';

const seenKey = 'zovira_intros_seen';
const offKey = 'zovira_intros_off';

/** The key of the copy about a page. */
export function _introKeyFor(panel: string): string {
  return Object.hasOwn(_INTRO_COPY, panel) ? panel : '';
}

export function _introsOn(): boolean {
  return kept(offKey) !== '1';
}

export function _introsSet(isOn: boolean): void {
  keep(offKey, isOn ? '0' : '1');
}

/** What the user has read and put away. */
function seen(): string[] {
  try {
    const list: unknown = JSON.parse(kept(seenKey) ?? '[]');
    return Array.isArray(list) ? list.map(String) : [];
  } catch {
    return [];
  }
}

/** Explains a control the first time it is seen, in a line right under it. */
export function _hintOnce(key: string, mount: Element | null | undefined): void {
  const copy = hints[key];
  if (!copy || !mount?.parentNode || !_introsOn() || seen().includes(`hint:${key}`)) return;
  if (document.querySelector(`[data-zvhint="${CSS.escape(key)}"]`)) return;
  const close = html`<button type="button" title="Got it" aria-label="Got it" onclick="${call('_hintDismiss', key, element)}">✕</button>`;
  mount.insertAdjacentHTML(
    'afterend',
    html`<div class="one-hint" data-zvhint="${key}" role="note">${icon('lightbulb', 's')}<span class="grow">${copy}</span>${close}</div>`
      .text,
  );
}

export function _hintDismiss(key: string, mark: Element): void {
  mark.closest('[data-zvhint]')?.remove();
  keep(seenKey, JSON.stringify([...new Set([...seen(), `hint:${key}`])]));
}

/** For developers, in the console: which pages of the menus lack their introduction. */
export function _introAudit(): string[] {
  try {
    const pages = [
      ...new Set([...document.querySelectorAll<HTMLElement>('.nav-item[data-panel]')].map(({ dataset }) => dataset['panel'] ?? '')),
    ];
    const missing = pages.filter((page) => !_introKeyFor(page));
    const tail = missing.length ? `; MISSING: ${missing.join(', ')}` : '';
    console.log(`[intro] ${pages.length - missing.length}/${pages.length} pages covered${tail}`);
    return missing;
  } catch {
    return [];
  }
}
