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

/** Shows the references that still lead to a duplicate. */
export function _dupesShowErrors(): void {
  if (!_dupesErrLog.length) {
    return void showToast({ kind: 'info', title: 'Nothing to show', msg: 'No reference-update failures have been recorded this session.' });
  }
  const last =
    'These rows still point at a duplicate, which therefore stays on file. The keeper has its fields already: merge again to finish.';
  openDialog({
    title: 'Reference updates that did not move',
    width: 560,
    body: html`<pre class="leftovers">${_dupesErrLog.flatMap(linesOf).join('\n')}</pre><p>${last}</p>`,
    actions: button({ label: 'Close', kind: 'primary', press: call('_dialogClose', element) }),
  });
}
