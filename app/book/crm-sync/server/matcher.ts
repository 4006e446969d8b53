import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import type { TableName } from '#core/shared/records.ts';
import { identityOf } from '#book/imports/shared/identity.ts';
import { addressFields, addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { namesOf as namesIn } from '#book/contacts/shared/person-name.ts';
import { areOthers } from '#book/contacts/shared/same-person.ts';
import { comparable, comparableName } from '#book/records/shared/comparable.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { normalForm } from '../shared/plan.ts';

/** An account that came by mail or by a list goes by other forms of its name, too. */
const account = identityOf('company', 'companyName');

const read = {
  company: [...new Set(['companyUrl', 'url', 'website', 'domain', 'companyName', 'name', ...account.fields])],
  person: [...addressFields, 'firstName', 'lastName', 'name'],
  other: ['name', 'title', 'label', 'companyId'],
};

/** What a record is recognised by, the surest first. `idField` holds the id that an earlier import from the same system noted. */
function keysOf(kind: keyof typeof read, record: object, idField: string | undefined): string[] {
  const id = idField && firstText(record, idField);
  return [...(id ? [`i:${id}`] : []), ...namesOf(kind, record)];
}

function namesOf(kind: keyof typeof read, record: object): string[] {
  const key = (mark: string, value: string, more = ''): string[] => (value ? [`${mark}:${value}${more}`] : []);
  if (kind === 'person') return [...key('e', comparable(firstText(record, 'email'))), ...underAnyAddress(record)];
  if (kind === 'other') return key('n', normalForm(firstText(record, 'name', 'title', 'label')), `|${firstText(record, 'companyId')}`);
  const site = websiteOf({ url: firstText(record, 'companyUrl', 'url', 'website', 'domain') });
  return [...key('d', site), ...key('n', normalForm(firstText(record, 'companyName', 'name')))];
}

/** Many have another address there than here. One that colleagues share, such as info@, tells them apart by their names alone. */
function underAnyAddress(person: object): string[] {
  const first = comparableName(withoutTitle(namesIn(person).first));
  return first ? addressesHeld(person).map((address) => `a:${address}|${first}`) : [];
}

/** `isFree` rules some out. */
export type Match = (incoming: object, isFree: (id: string) => boolean) => string | undefined;

/** Finds the record on file that an incoming one is; of two with the same key, the first. */
export async function matcher(store: Store, type: TableName, idField?: string): Promise<Match> {
  const kind = type === 'company' ? 'company' : type === 'contact' || type === 'lead' ? 'person' : 'other';
  const firsts = new LargeMap<string>();
  await eachInSteps(await store.findLiteSoon(type, [...read[kind], ...(idField ? [idField] : [])]), (row) => {
    const others = kind === 'company' ? account.kept(row) : [];
    for (const key of [...keysOf(kind, row, idField), ...others]) if (!firsts.has(key)) firsts.set(key, row.id);
  });
  const isOther = (incoming: object, id: string): boolean => kind === 'person' && areOthers(incoming, store.get(type, id) ?? {});
  return (incoming, isFree) => {
    const own = idField && firsts.get(`i:${firstText(incoming, idField)}`);
    const keys = [...namesOf(kind, incoming), ...(kind === 'company' ? account.asked(incoming as Fields) : [])];
    const known = keys.flatMap((key) => firsts.get(key) ?? []).filter((id) => !isOther(incoming, id));
    return [...(own ? [own] : []), ...known].find(isFree);
  };
}
