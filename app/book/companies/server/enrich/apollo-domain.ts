import { domOf } from '#core/shared/domain.ts';
import { firstText } from '#book/records/shared/first-text.ts';

/** A company's domain as Apollo knows companies by. */
export const _apolloDomain = (company: object): string => domOf(firstText(company, 'companyUrl', 'url', 'website', 'domain'));
