import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { chip } from '#core/page/kit.ts';
import { answerOf } from './openers.ts';
import { ST } from './state.ts';

/** A few requests under the chat box. The home page offers them in full. */
export function drawChips(): void {
  const place = document.getElementById('zvsChipRow');
  if (!place) return;
  const all = ST.cur?.view === 'home' ? [] : (ST.pack?.chips ?? []);
  const chips = all.filter(({ key }) => key !== 'matches' || answerOf('mboard'));
  place.innerHTML = html`${chips.map(({ key, label }) => chip({ label, press: call('_zvsChip', key) }))}`.text;
}
