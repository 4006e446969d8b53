import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { attributes, html } from '#core/page/html.ts';
import { empty, row, tryAgain } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { request } from '#core/shared/route.ts';
import { workerReport, workerReports } from '../../shared/run.ts';
import { _importLogWhen } from '../history/entry.ts';
import { find } from '../import/state.ts';

/** Gives when the run began that is under way; 0 when there is none. */
export async function drawReports(): Promise<number> {
  const list = find('runReports');
  if (!list) return 0;
  const answer = await ask(workerReports, {});
  const reports = 'reports' in answer ? answer.reports : [];
  const lines = reports.map(({ path, name, at }) =>
    row({ title: name, detail: _importLogWhen(at), press: call('viewReport', path, name) }),
  );
  const none = answer.ok
    ? empty({ text: 'No reports yet. “Audit” and “Reports” write them.' })
    : empty({ text: answer.error, action: tryAgain(call('drawReports')), alert: true });
  rewrite(list, html`${lines.length ? lines : none}`);
  return (answer.ok && answer.runningSince) || 0;
}

/** Shows a report of the worker under the log. */
export function viewReport(relPath: string, displayName: string): void {
  const card = find('reportViewer');
  if (!card) return;
  const { path } = request(workerReport, { path: relPath });
  card.hidden = false;
  card.innerHTML =
    html`<header><h2>${displayName}</h2><span class="muted sm">ZUD Report</span><span class="grow"></span><a href="${path}" target="_blank" rel="noopener">Open in new tab</a></header>
    <iframe${attributes({ src: path, title: displayName, sandbox: 'allow-popups', style: 'height:600px' })}></iframe>`.text;
  card.scrollIntoView({ block: 'nearest' });
}
