import { ask } from '#core/page/ask.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { factsOf, type PromptFacts } from '../../shared/analyses.ts';

/** What a saved prompt may ask of a record. Of a person or a deal, its company knows the website and the industry. */
export async function _aiaFacts(type: string, record: object): Promise<Required<PromptFacts>> {
  const companyId = type === 'company' ? '' : firstText(record, 'companyId');
  const company = companyId ? await ask(oneRecord, { type: 'company', id: companyId }) : undefined;
  return factsOf(type, { ...(company?.ok && company.record), ...record });
}
