/** The agents in every window's frame: their menu entry, their pill, and the sign that somebody is at work. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { agentStatus, heartbeat, type AgentStatus } from '../shared/runs.ts';

const betweenBeats = 60_000;

let drawn = '';

export function drawPill({ dry, pending }: AgentStatus): void {
  const pill = html`<button type="button" id="qvlPill" title="Quorvel agents — what zovira did while you were away" onclick="${call('goPanel', 'qvl')}">agents · ${dry ? 'dry' : 'on'}${pending > 0 && html` · <b>${pending}</b>`}</button>`;
  const shown = document.getElementById('qvlPill');
  if (shown && drawn === pill.text) return;
  drawn = pill.text;
  if (shown) shown.outerHTML = pill.text;
  else document.getElementById('zvModeToggle')?.insertAdjacentHTML('beforebegin', pill.text);
}

export async function refreshPill(): Promise<void> {
  const status = await ask(agentStatus, {});
  if (status.ok) drawPill(status);
}

export function joinFrame(): void {
  if (!document.getElementById('zvModeToggle')) return;
  if (!on._navItems.some(({ id }) => id === 'qvl')) {
    on._navItems.push({ id: 'qvl', label: 'Waiting on you', icon: 'check', hidden: false, bar: 'top' });
    on.applyNav();
  }
  void refreshPill();
  let lastBeat = 0;
  function beat(): void {
    if (Date.now() - lastBeat < betweenBeats) return;
    lastBeat = Date.now();
    void ask(heartbeat, {});
  }
  for (const type of ['pointerdown', 'keydown', 'wheel']) document.addEventListener(type, beat, { capture: true, passive: true });
}
