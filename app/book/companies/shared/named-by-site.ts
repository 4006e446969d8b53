import { _domainBrand, domOf } from '#core/shared/domain.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';

/** Whether a company that was made from an address still has the name that its website gave it: a list that knows its real one may say so. */
export function isNamedBySite(company: Fields): boolean {
  const site = domOf(firstText(company, 'companyUrl', 'url'));
  return Boolean(company['_namedBySite']) && comparable(firstText(company, 'companyName', 'name')) === comparable(_domainBrand(site).brand);
}
