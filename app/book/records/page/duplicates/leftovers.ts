import { call, element } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, openDialog } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { _dupesErrLog, type Leftovers } from './state.ts';

const shown = 12;

function linesOf({ keepId, errors }: Leftovers): string[] {
  const rest = errors.length - shown;
  return [
    `Keeper ${keepId} — ${errors.length} failed:`,
    ...errors.slice(0, shown).map((error) => `   • ${error}`),
    ...(rest > 0 ? [`   …and ${rest} more`] : []),
  ];
}

/** Shows the references that still lead to a merged record. */
export function _dupesShowErrors(): void {
  if (!_dupesErrLog.length) {
    return void showToast({ kind: 'info', title: 'Nothing to show', msg: 'No reference-update failures have been recorded this session.' });
  }
  const last =
    'These are rows that still point at a record that was merged away. The merge itself completed — the keeper holds the folded fields.';
  openDialog({
    title: 'Reference updates that did not move',
    width: 560,
    body: html`<pre class="leftovers">${_dupesErrLog.flatMap(linesOf).join('\n')}</pre><p>${last}</p>`,
    actions: button({ label: 'Close', kind: 'primary', press: call('_dialogClose', element) }),
  });
}
