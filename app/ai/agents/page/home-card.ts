/** The agents' two entries in the home page's catalogue of cards. */
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, trusted } from '#core/page/html.ts';
import { card } from '#core/page/kit.ts';
import { workDone } from '../shared/runs.ts';
import { worthHtml } from './words.ts';

const panel = { kind: 'navbtn', nav: 'qvl', label: 'Waiting on you' };
const entries = [
  {
    label: 'Work done',
    sub: 'What your Quorvel agents did this week, and the hours they saved',
    icon: 'check',
    slot: { kind: 'type', type: 'qvl_worth' },
    panel,
  },
  {
    label: 'Waiting on you',
    sub: 'Open what your Quorvel agents left for you',
    icon: 'check',
    slot: { kind: 'link', panel: 'qvl', lbl: 'Waiting on you' },
    panel,
  },
];

/** `clearButton` is HTML of the home page's own. */
async function drawWorth(index: number, _widget: unknown, slot: HTMLElement, style: string, clearButton: string): Promise<void> {
  const id = `dashQvlWorth${index}`;
  const body = html`<button type="button" class="qvl-home" id="${id}" onclick="${call('goPanel', 'qvl')}">Loading…</button>`;
  slot.innerHTML = card({ title: 'Work done', actions: trusted(String(clearButton ?? '')), body, more: { style } }).text;
  const worth = await ask(workDone, { days: 7 });
  const shown = slot.querySelector(`#${id}`);
  if (shown) shown.innerHTML = worthHtml(worth).text;
}

/** Whoever comes first begins these two lists. */
export function joinHome(): void {
  const home = window as { _dashSlotTypes?: object; _dashCatalogExtra?: () => object[] };
  const earlier = home._dashCatalogExtra;
  Object.assign((home._dashSlotTypes ??= {}), { qvl_worth: drawWorth });
  home._dashCatalogExtra = () => {
    try {
      return [...(earlier?.() ?? []), ...entries];
    } catch {
      return entries;
    }
  };
}
