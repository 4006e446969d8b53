import { ask, noServer } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { capital } from '#core/shared/capital.ts';
import { hasOptedOut, isInactive, noLongerThere } from '#book/contacts/shared/contact-status.ts';
import { bulkUpdate } from '#book/records/shared/bulk-routes.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { toOwnPages } from '../draw/pages.ts';
import type { PageState } from '../page-state.ts';

type Tone = 'red' | 'amber' | 'green' | 'muted';
const known: { readonly [status: string]: readonly [label: string, tone: Tone] } = {
  'opt-out': ['Opted out', 'red'],
  remove: ['Removed', 'red'],
  undeliverable: ['Undeliverable', 'red'],
  paused: ['Paused', 'amber'],
  stopped: ['Stopped', 'amber'],
  replied: ['Replied', 'green'],
  'call booked': ['Call booked', 'green'],
  inactive: [noLongerThere, 'muted'],
};

/** The pill of a contact's status; nothing for an ordinary, active one. */
export function _ccStatusBadge(status: unknown): Html | '' {
  const value = String(status ?? '')
    .trim()
    .toLowerCase();
  if (!value || value === 'active') return '';
  const [label, tone] = Object.hasOwn(known, value) ? known[value]! : [capital(value), 'muted'];
  return html`<span${attributes({ class: `pill ${tone}`, title: `Contact status: ${value}` })}>${label}</span>`;
}

/** The control that stops all mail to a contact; it says whether that is so. */
export function renderOptOutButton(record: Fields): Html {
  const optedOut = hasOptedOut(record);
  return button({
    label: optedOut ? '✓ Opted out' : 'Opt-out',
    small: true,
    kind: 'quiet',
    press: call('_edToggleOptOut'),
    more: { id: 'contactOptOutBtn', title: optedOut ? 'Click to remove opt-out' : 'Mark this contact as opted out' },
  });
}

/** What the head of a contact's page offers: to mark who left, and to stop all mail to who asked for it. */
export function contactButtons({ type, record }: Pick<PageState, 'type' | 'record'>): Html | '' {
  if (type !== 'contact') return '';
  const optedOut = hasOptedOut(record);
  const departed = button({
    label: isInactive(record) ? 'Reactivate' : 'Mark inactive',
    small: true,
    kind: 'quiet',
    disabled: optedOut,
    press: call('_edToggleInactive'),
  });
  return html`${departed}${renderOptOutButton(record)}`;
}

/** Takes the open contact out of all mail, or lets them back in, after asking. */
export async function _edToggleOptOut(): Promise<void> {
  toOwnPages();
  await on.toggleOptOut();
  await on._entityReloadRecord();
}

/** Marks the open contact as departed, or as active again. */
export async function _edToggleInactive(): Promise<void> {
  toOwnPages();
  const state = on._entityDetailState;
  if (!state) return;
  const wasInactive = isInactive(state.record);
  const value = wasInactive ? '' : 'inactive';
  const answer = await ask(bulkUpdate, { type: 'contact', ids: [state.id], field: 'status', mode: wasInactive ? 'clear' : 'set', value });
  if (!answer.ok && answer.error === noServer) return void on.showToast({ kind: 'error', title: 'Update failed', msg: noServer });
  const result = answer.ok ? answer.results[0] : answer;
  if (!result?.ok)
    return void on.showToast({ kind: 'error', title: 'Status update failed', msg: result?.error ?? 'The contact was not changed.' });
  state.record = { ...state.record, status: value };
  if (wasInactive) on.showToast({ kind: 'success', title: 'Reactivated', msg: 'Back on the active roster.' });
  else
    on.showToast({
      kind: 'success',
      title: 'Marked inactive',
      msg: 'Kept for history; hidden from the inbox People rail and sunk in lists.',
    });
  await on._entityDetailRefresh();
}
