import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { flagRecords } from '../shared/routes.ts';

const selected = (type: string): string[] => [...(on._entitySelection[type] ?? [])];

/** Keeps the ticked rows of a list to oneself, or shares them again. */
export function _rsFlagSelected(type: string): void {
  const { length } = selected(type);
  if (!length) return void on.showToast({ kind: 'info', title: 'Select some rows first' });
  const words = 'Kept to yourself, a record stops going to your team and stops taking their edits. Sharing it again sends all of it.';
  const body = html`<p>${length} selected. ${words}</p><div class="acts">
    ${button({ label: 'Keep to myself', kind: 'line', press: call('_rsFlagDo', type, true) })}
    ${button({ label: 'Share with my team', kind: 'line', press: call('_rsFlagDo', type, false) })}</div>`;
  on._roomMiniModal('Shared records', body);
}

export async function _rsFlagDo(type: string, off: boolean): Promise<void> {
  on._roomCloseMini();
  const answer = await ask(flagRecords, { type, ids: selected(type), off });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Shared records', msg: answer.error || 'could not save' });
  on.showToast({ kind: 'success', title: `${answer.changed} ${off ? 'kept to yourself' : 'shared with your team'}` });
}
