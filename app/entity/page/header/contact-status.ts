import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { bulkUpdate } from '#records/shared/bulk-routes.ts';
import { firstText } from '#records/shared/first-text.ts';

type Tone = 'red' | 'amber' | 'green' | 'muted';
const known: { readonly [status: string]: readonly [label: string, tone: Tone] } = {
  'opt-out': ['Opted out', 'red'],
  remove: ['Removed', 'red'],
  undeliverable: ['Undeliverable', 'red'],
  paused: ['Paused', 'amber'],
  stopped: ['Stopped', 'amber'],
  replied: ['Replied', 'green'],
  'call booked': ['Call booked', 'green'],
  inactive: ['No longer there', 'muted'],
};

/** The pill of a contact's status; nothing for an ordinary, active one. */
export function _ccStatusBadge(status: unknown): Html | '' {
  const value = String(status ?? '').trim().toLowerCase();
  if (!value || value === 'active') return '';
  const [label, tone] = Object.hasOwn(known, value) ? known[value]! : [value.charAt(0).toUpperCase() + value.slice(1), 'muted'];
  return html`<span${attributes({ class: `pill ${tone}`, title: `Contact status: ${value}` })}>${label}</span>`;
}

/** Marks the open contact as departed, or as active again. */
export async function _edToggleInactive(): Promise<void> {
  const state = on._entityDetailState;
  if (!state) return;
  const wasInactive = firstText(state.record, 'status').toLowerCase() === 'inactive';
  const value = wasInactive ? '' : 'inactive';
  const answer = await ask(bulkUpdate, { type: 'contact', ids: [state.id], field: 'status', mode: wasInactive ? 'clear' : 'set', value });
  const result = answer.ok ? answer.results[0] : answer;
  if (!result?.ok) return void on.showToast({ kind: 'error', title: 'Status update failed', msg: result?.error ?? 'The contact was not changed.' });
  state.record = { ...state.record, status: value };
  if (wasInactive) on.showToast({ kind: 'success', title: 'Reactivated', msg: 'Back on the active roster.' });
  else on.showToast({ kind: 'success', title: 'Marked inactive', msg: 'Kept for history; hidden from the inbox People rail and sunk in lists.' });
  await on._entityDetailRefresh();
}
