import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { onPressBeside, openDialog } from '#core/page/kit/dialog.ts';

function summary(companyId: string, name: string): Html {
  try {
    const written = on._fmtNotesSummary(on._entityDetailState?.record, companyId, name, true);
    if (written && String(written)) return html`${written}`;
  } catch (error) {
    console.warn('[page] the account summary:', error);
  }
  return html`<p class="muted">No account summary yet.</p>`;
}

/** Closes a dialog also by a press beside it. */
export function closeOutside(dialog: HTMLDialogElement): void {
  onPressBeside(dialog, () => dialog.close());
}

/** Shows the account from far above: what its notes come to. */
export function _accountSummaryModal(companyId: string, name: string): void {
  document.querySelector<HTMLDialogElement>('#accountSummary')?.close();
  const actions = button({ label: 'Close', press: call('_dialogClose', element) });
  closeOutside(openDialog({ id: 'accountSummary', title: '30,000ft View', width: 560, body: summary(companyId, name), actions }));
}
