import type { App } from '#core/server/app.ts';
import { isTableName } from '#core/shared/records.ts';
import { joinAddress } from '../shared/address-line.ts';
import { firstText } from '../shared/first-text.ts';
import { customTypes } from './door.ts';

/** A record's own address. A city alone is none; a part that the street names already is not added again. */
export function ownLine(record: object): string {
  const street = firstText(record, 'companyAddress', 'address');
  const parts = [
    firstText(record, 'companyCity', 'personCity', 'city'),
    firstText(record, 'companyState', 'personState', 'state'),
    firstText(record, 'companyZip', 'zip'),
  ];
  return street && joinAddress(street, ...parts);
}

export function _zvRecordAddress(app: App, entityType: string, record: object | null, refsOnly = false): string {
  const own = record && !refsOnly ? ownLine(record) : '';
  if (!record || own) return own;
  const references = Object.entries(record).flatMap(([key, value]) => {
    const [, type = '', id = ''] = (key.endsWith('Ref') && /^(\w+):(.+)$/.exec(String(value))) || [];
    // A person is never a record's place.
    return isTableName(type) && ![entityType, 'contact', 'lead'].includes(type) ? [{ type, id }] : [];
  });
  const isPlace = ({ type }: { type: string }): number => Number(app.use(customTypes).all().get(type)?.isPlace === true);
  for (const { type, id } of references.toSorted((a, b) => isPlace(b) - isPlace(a))) {
    const line = ownLine(app.store.get(type, id) ?? {});
    if (line) return line;
  }
  return '';
}
