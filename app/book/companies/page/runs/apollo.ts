import { agree } from '#core/page/agree.ts';
import { ask } from '#core/page/ask.ts';
import { _procStatus } from '#core/page/status-line.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { apolloCompany } from '../../shared/enrich.ts';
import { _etBulkTargetIds } from './targets.ts';

/** Apollo refuses the key, or there is none: no other company would fare better. */
const keyFails = /401|403|No Apollo API key/;

/** Fills what the companies lack from Apollo, one after another. */
export async function _etApolloSelected(sourceType: string): Promise<void> {
  if (sourceType !== 'company') return;
  const ids = _etBulkTargetIds('company');
  const { length: total } = ids;
  if (!total) return void showToast('No companies to enrich');
  const companies = total === 1 ? 'company' : 'companies';
  if (
    !(await agree(
      `Enrich ${total} ${companies} from Apollo? Each match spends Apollo credits. Empty fields only - your data is kept.`,
      'Enrich',
    ))
  )
    return;
  const status = _procStatus(`Apollo 1 of ${total}…`);
  let [matched, filled, firstError] = [0, 0, ''];
  for (const [at, companyId] of ids.entries()) {
    status.step(`Apollo ${at + 1} of ${total}…`);
    const answer = await ask(apolloCompany, { companyId });
    if (answer.ok) {
      if (answer.matched) matched++;
      filled += Object.keys(answer.filled).length;
    } else firstError ||= answer.error || 'failed';
    if (keyFails.test(firstError)) break;
  }
  const fields = `${counted(filled, 'field')} filled`;
  const summary = `Matched ${matched} of ${total} · ${fields}${firstError && ` · ${firstError}`}. Each changed record has an “Enriched from Apollo” note.`;
  status.done(`Apollo — ${summary}`);
  showToast({ kind: firstError ? 'warning' : 'success', title: 'Apollo', msg: summary });
}
