import type { AnyRecord } from '#core/shared/records.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { _personNameStrip } from '#book/contacts/shared/person-name.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Clip, ClippedName } from './clip.ts';
import { profileAddress } from './linkedin.ts';

const plainName = (name = ''): string => comparableName(withoutTitle(_personNameStrip(name)));
/** Whether somebody whom a page names has this name, whatever stands around it. */
export const isNamed = (person: ClippedName, name: string): boolean => plainName(person.name) === plainName(name);

/** The clips that are about a record: of an account those filed under it, of a person those that name them or are their profile. */
export function _clipsForEntity(rows: readonly Clip[], type: string, id: string, record: AnyRecord): Clip[] {
  if (type !== 'contact') return rows.filter(({ companyId }) => companyId === id);
  const name = plainName(displayName('contact', record));
  const email = firstText(record, 'email').trim().toLowerCase();
  const profile = profileAddress(firstText(record, 'linkedIn', 'linkedinProfile', 'linkedinUrl', 'linkedin_url'));
  const isThem = (person: ClippedName): boolean =>
    person.contactId === id || (email !== '' && person.email?.toLowerCase() === email) || (name !== '' && plainName(person.name) === name);
  return rows.filter(
    ({ url, people = [], personEnrich }) =>
      personEnrich?.contactId === id || people.some(isThem) || (profile !== '' && profileAddress(url) === profile),
  );
}
