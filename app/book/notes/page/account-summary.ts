import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { type InternalSummary, notesSummary } from '../shared/internal-routes.ts';

/** What an account's notes come to, with a button that has them summed up; empty for a record that is no account. */
export function _fmtNotesSummary(
  record: { readonly [field: string]: unknown } | undefined,
  companyId: string,
  name: string,
  inDialog = false,
): Html | '' {
  if (!companyId) return '';
  const summary = record?.['notesSummary'] as Partial<InternalSummary> | string | undefined;
  const { text = '', generatedAt = '' } = typeof summary === 'string' ? { text: summary } : (summary ?? {});
  const sum = button({
    label: text ? 'Update' : 'Summarize',
    icon: 'sparkle',
    small: true,
    press: call('_notesSummarize', element, companyId, name, inDialog),
  });
  return html`<p class="${text ? 'note-text' : 'muted'}">${text || 'No account summary yet.'}</p>
    <div class="note-ways">${generatedAt && html`<span class="num muted">${nearDay(generatedAt)}</span>`}<span class="grow"></span>${sum}</div>`;
}

/** Has the account's notes summed up, and shows that where the button was. */
export async function _notesSummarize(pressed: HTMLButtonElement, companyId: string, name: string, inDialog: boolean): Promise<void> {
  const before = pressed.innerHTML;
  Object.assign(pressed, { disabled: true, textContent: 'Summarizing…' });
  const answer = await ask(notesSummary, { companyId, name });
  if (!answer.ok) {
    Object.assign(pressed, { disabled: false, innerHTML: before });
    return void on.showToast({ kind: 'error', title: 'Could not summarize', msg: answer.error });
  }
  const page = on._entityDetailState;
  if (page?.id !== companyId) return;
  page.record = { ...page.record, notesSummary: { text: answer.summary, generatedAt: answer.generatedAt } };
  if (inDialog && pressed.isConnected) on._accountSummaryModal(companyId, name);
}
