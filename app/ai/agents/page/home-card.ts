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

/** Writes this week's work into each card that shows it; the agents go on while the home page stands open. */
export async function fillWorth(): Promise<void> {
  const cards = [...document.querySelectorAll('.qvl-home')];
  const worth = cards.length > 0 && (await ask(workDone, { days: 7 }));
  if (worth) for (const place of cards) place.innerHTML = worthHtml(worth).text;
}

/** `clearButton` is HTML of the home page's own. */
async function drawWorth(_index: number, _widget: unknown, slot: HTMLElement, style: string, clearButton: string): Promise<void> {
  const body = html`<button type="button" class="qvl-home" onclick="${call('goPanel', 'qvl')}">Loading…</button>`;
  slot.innerHTML = card({ title: 'Work done', actions: trusted(String(clearButton ?? '')), body, more: { style } }).text;
  await fillWorth();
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
