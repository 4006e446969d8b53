import { rawLines } from '#core/shared/raw-lines.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isAbroad } from '#insight/maps/shared/location.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';
import type { Company } from './company.ts';

type Place = Pick<Company, 'companyCity' | 'companyState' | 'companyZip'>;

/** The end of "310 Main St, Buda, TX 78610, USA". */
const townStateZip = new RegExp(
  rawLines`
    (?:^|[,\n])\s*(?<companyCity>\p{L}[^,\n\d]*)[,\n]\s*(?<companyState>\p{L}[\p{L}. ]*?)\s+(?<companyZip>\d{5}(?:-\d{4})?)
    (?:[\s,]+(?:USA?|United States(?: of America)?))?$
  `,
  'u',
);

/**
 * Where a company is by its address alone. Many lists and signatures have all of it in one field, while lists, figures and
 * filters go by town and state.
 */
export function placeInAddress(company: object): Place | undefined {
  const found: Place | undefined = townStateZip.exec(firstText(company, 'companyAddress'))?.groups;
  return found && stateName(found.companyState ?? '') && !isAbroad(firstText(company, 'companyCountry')) ? { ...found } : undefined;
}
