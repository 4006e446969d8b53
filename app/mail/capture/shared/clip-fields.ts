import type { Company } from '#book/companies/shared/company.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { _digits } from '#book/records/shared/phone-number.ts';
import type { Clip, ClippedFacts } from './clip.ts';
import { phonesIn, withoutFax } from './person-in-text.ts';
import { addressIn } from './street-address.ts';

/** What is read of a web page that was clipped for a company. */
type Told = Partial<Pick<Clip, 'companyFacts' | 'summary' | 'facts' | 'text'>> & {
  people?: readonly { name?: string; email?: string; phone?: string }[];
};
export interface FieldSuggestion {
  field: keyof Company;
  label: string;
  value: string;
}

const address = /(\d{1,6}[ \t]+[A-Za-z\d .'-]{3,40},\s*[A-Za-z .'-]{2,30}),\s*([A-Z]{2})\s+(\d{5}(?:-\d{4})?)/;
const phone = /(?<!\d)(?:\+1[\s.-]?)?\(?\d{3}\)?[\s.-]\d{3}[\s.-]\d{4}(?!\d)/g;
const mostText = 4000;
const longestValue = 160;
const longestAbout = 800;

/** The company's facts that a page shows and its record lacks. */
export function _clipFieldSuggestions(clip: Told | null | undefined, company: Company | null | undefined): FieldSuggestion[] {
  if (!clip || !company) return [];
  const { companyFacts: known = {}, summary, facts = [], text = '', people = [] } = clip;
  const words = [summary, ...facts, text.slice(0, mostText)].filter(Boolean).join('\n');
  // Somebody's own number is not the company's; an address without a name, such as info@, is nobody's.
  const own = new Set(people.filter(({ name, email }) => !email || name !== email).map((one) => numberOf(one.phone)));
  const isShared = (number: string): boolean => !own.has(numberOf(number));
  const called = withoutFax(words);
  const shared = called.match(phone)?.find(isShared) ?? phonesIn(called).find(isShared);
  const placeAbroad = (): ClippedFacts => (company.companyAddress ? {} : addressIn(words));
  const place = known.address ? known : { ...(placeIn(words) ?? placeAbroad()), ...onlyFilled(known) };
  const found: [field: keyof Company, label: string, value: string | undefined][] = [
    ['companyAddress', 'Address', place.address],
    ['companyCity', 'City', place.city],
    ['companyState', 'State', place.state],
    ['companyZip', 'Zip', place.zip],
    ['companyPhone', 'Phone', known.phone || shared],
    ['companyUrl', 'Website', known.website],
    ['companyIndustry', 'Industry', known.industry],
    ['companyEmployees', 'Employees', known.employees],
    ['companyLinkedinUrl', 'LinkedIn', known.linkedIn],
    ['companyDescription', 'Description', known.about],
  ];
  return found.flatMap(([field, label, given]) => {
    const value = (given ?? '').trim().slice(0, field === 'companyDescription' ? longestAbout : longestValue);
    return value && !String(company[field] ?? '').trim() ? [{ field, label, value }] : [];
  });
}

const numberOf = (typed: unknown): string => _digits(typed).slice(-10);

function placeIn(words: string): ClippedFacts | undefined {
  const [, line = '', state = '', zip = ''] = address.exec(words) ?? [];
  const [street = '', ...rest] = line.split(',');
  return line ? { address: street, city: rest.at(-1)?.trim() ?? '', state, zip } : undefined;
}
