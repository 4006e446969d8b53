import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { _procStatus } from '#core/page/status-line.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { enrichCompany } from '../../shared/enrich.ts';
import { whatIsSet } from './menu.ts';
import { keepReport } from './report.ts';

/** Fills what a new company lacks from its website, while the user goes on; nothing happens while there is nobody to read it. */
export async function _coFillNew(id: string, name: string, url: string): Promise<void> {
  if (!url.trim() || !(await whatIsSet()).reader) return;
  const status = _procStatus(`Reading the website of ${name}…`);
  const answer = await ask(enrichCompany, { companyId: id, name, url });
  if (!answer.ok) return status.error('Could not read the website');
  const { filled, fetched } = answer;
  const count = Object.keys(filled).length;
  const fields = counted(count, 'field');
  if (!count) status.done(`Nothing to add for ${name}`);
  else {
    status.done(`Filled ${fields} on ${name}`);
    keepReport([{ name, id, filled }], Object.fromEntries(Object.keys(filled).map((field) => [field, 1])), 1, 0);
    showToast({
      kind: 'success',
      title: `Filled ${fields}${fetched ? ' from the website' : ''}`,
      msg: fetched ? 'Click to see exactly what was written.' : 'The website could not be read, so check what was written.',
      actionLabel: 'Show',
      onclickJs: call('_etEnrichShow'),
    });
  }
  await on.loadCompanyList();
}
