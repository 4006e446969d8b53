import { agree } from '#core/page/agree.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { _procStatus } from '#core/page/status-line.ts';
import { showToast } from '#core/page/toast.ts';
import { grouped } from '#core/shared/counted.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { auditSite } from '../../shared/analysis.ts';
import { _zvBulk } from './run-bar.ts';
import { _etBulkTargetIds, endRun, hasTicked, rowsById, siteOf } from './targets.ts';

interface Tally {
  audited: number;
  failures: { name: string; error: string }[];
  skipped: number;
  stopped: boolean;
}

async function auditEach(ids: readonly string[]): Promise<Tally> {
  const { length: total } = ids;
  const rowOf = rowsById();
  const status = _procStatus(`Lighthouse 1 of ${grouped(total)}…`);
  const run = _zvBulk.begin('Lighthouse', total);
  const tally: Tally = { audited: 0, failures: [], skipped: 0, stopped: false };
  for (const [at, entityId] of ids.entries()) {
    if (run.stopped) break;
    const row = rowOf(entityId);
    const [url, name] = [siteOf(row), displayName('company', row)];
    if (!url) {
      tally.skipped++;
      continue;
    }
    status.step(`Lighthouse ${grouped(at + 1)} of ${grouped(total)}${name && `: ${name}`}…`);
    run.step(at + 1, name);
    const answer = await ask(auditSite, { entityType: 'company', entityId, url });
    if (answer.ok) tally.audited++;
    else {
      tally.failures.push({ name: name || url, error: answer.error });
      if (run.fatal(answer.error)) break;
    }
  }
  tally.stopped = run.stopped;
  const summary = summaryOf(tally);
  run.end(summary);
  if (tally.audited) status.done(summary);
  else status.error(tally.skipped && !tally.failures.length ? 'No selected accounts had a URL to audit' : 'All audits failed');
  return tally;
}

function summaryOf({ audited, failures, skipped, stopped }: Tally): string {
  return `Lighthouse: ${audited} audited${failures.length ? `, ${failures.length} failed` : ''}${skipped ? `, ${skipped} skipped (no URL)` : ''}${stopped ? ', stopped' : ''}`;
}

/** Audits the websites of the companies, one after another. */
export async function _etLighthouseSelected(sourceType: string): Promise<void> {
  if (sourceType !== 'company') return;
  const ids = _etBulkTargetIds('company');
  if (!ids.length) return void showToast('No companies to audit');
  if (!hasTicked('company') && !(await agree(`Run Lighthouse on all ${grouped(ids.length)} companies? This can take a while.`, 'Run')))
    return;
  const tally = await auditEach(ids);
  showToast({
    kind: tally.audited ? 'success' : 'warning',
    title: summaryOf(tally),
    msg: tally.failures[0]?.error,
    ...on._etWhichFailed(tally.failures),
  });
  endRun(ids);
}
