import type { CardContext } from '#core/page/sections.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { PromptFacts } from '../../shared/analyses.ts';

/** What a saved prompt may ask of a record. */
export function factsOf({ type, record }: Pick<CardContext, 'type' | 'record'>): Required<PromptFacts> {
  const isPerson = type === 'contact' || type === 'lead';
  return {
    company: isPerson ? firstText(record, 'company', 'companyName') : firstText(record, 'companyName', 'company', 'name'),
    contact: isPerson ? displayName(type, record) : '',
    url: firstText(record, 'companyUrl', 'url', 'website'),
    industry: firstText(record, 'companyIndustry', 'industry'),
  };
}
