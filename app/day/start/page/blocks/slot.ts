/** A piece of the start page in one of the dashboard's slots. */
import { call } from '#core/page/handlers.ts';
import { html, type Html, trusted } from '#core/page/html.ts';
import { card, empty } from '#core/page/kit.ts';
import type { StartBlock } from '../../shared/blocks.ts';
import { _zvStartOneLine } from '../../shared/one-line.ts';
import { basics, loadHome } from '../home/home.ts';
import { iconOf, metricBoxes, recentChips, recents, todayRows } from '../home/pieces.ts';
import { ST } from '../stage/state.ts';

function contentOf({ part, k }: StartBlock): { title: string; body: Html } {
  const today = ST.home?.today;
  const last = recents(6);
  const waiting = empty({ text: 'Looking…' });
  if (part === 'day') return { title: 'Your day', body: today ? metricBoxes(_zvStartOneLine(today.metrics)) : waiting };
  if (part === 'agenda') return { title: 'Today', body: today ? todayRows(today.items) : waiting };
  if (part === 'recent') return { title: 'Opened last', body: last.length > 0 ? recentChips(last) : empty({ text: 'Nothing yet.' }) };
  const at = basics().findIndex((tile) => tile.k === k);
  const tile = basics()[at];
  if (!tile) return { title: '', body: empty({ text: 'This piece is not part of your pack any more.' }) };
  const body = html`<button type="button" class="zvs-block" onclick="${call('_zvsPick', 'basics', at)}">${iconOf(tile.icon, 'right')}<span class="muted">${tile.sub}</span></button>`;
  return { title: tile.title, body };
}

let isReading = false;

/** `clearButton` is HTML of the dashboard's own. */
async function drawBlock(_index: number, block: StartBlock, slot: HTMLElement, style: string, clearButton: string): Promise<void> {
  const { title, body } = contentOf(block);
  slot.innerHTML = card({ title, actions: trusted(clearButton), body, more: { style } }).text;
  if (ST.home || isReading) return;
  isReading = true;
  await loadHome();
  isReading = false;
}

/** Whoever comes first begins the list. */
export function joinDashboard(): void {
  const home = window as { _dashSlotTypes?: object };
  Object.assign((home._dashSlotTypes ??= {}), { start: drawBlock });
}
