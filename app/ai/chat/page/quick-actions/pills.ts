import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import type { DockView } from '../state.ts';

const pills: [view: DockView, label: string, badge?: string][] = [
  ['chat', 'AI Chat'],
  ['messages', 'Messages', 'zvPillMsgN'],
  ['automations', 'Automations', 'zvPillAutoN'],
  ['support', 'Support'],
];

/** Draws the row that leads through the views of the chat. */
export function renderQuickActions(): void {
  const place = document.getElementById('dashChips');
  if (!place) return;
  const shown = on._ZV_DOCK.view ?? 'chat';
  const one = ([view, label, badge]: (typeof pills)[number]): Html => {
    const isOn = view === shown;
    return html`<button type="button" id="zvPill_${view}" class="${isOn ? 'chip on' : 'chip'}" aria-pressed="${String(isOn)}" onclick="${call('_zvDockPill', view)}">
      ${label}${badge && html`<b id="${badge}" class="count room" hidden></b>`}
    </button>`;
  };
  place.innerHTML = pills.map(one).join('');
  on._zvDockBadges();
}
