import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { firstText } from './first-text.ts';

/** Moves a record to another type with all that hangs on it. It keeps its id. */
export const convertRecord: Route<{ fromType: TableName; id: string; toType: string }, { ok: true; type: string; id: string }> = route(
  'POST',
  '/api/entity-convert',
);

export const isPartner = (type: string): boolean => type.trim().toLowerCase() === 'partner';

/** Gives a company that becomes a partner the fields by which a partner's logo, mail and phone are found. It is no customer any more. */
export function shape(record: AnyRecord, toType: string): AnyRecord {
  if (!isPartner(toType)) return record;
  if (record['customerBucketAuto']) delete record['inboxGroup'];
  delete record['customerBucketAuto'];
  delete record['customerOverride'];
  if (!firstText(record, 'url') && record['companyUrl']) record['url'] = firstText(record, 'companyUrl');
  if (!record['logo'] && record['companyLogo']) record['logo'] = record['companyLogo'];
  if (!firstText(record, 'phone') && record['companyPhone']) record['phone'] = firstText(record, 'companyPhone');
  return record;
}

/** Makes one of such a company's people the partner's. */
export function person(contact: AnyRecord, toType: string, partnerId: string, partnerName: string): AnyRecord {
  const [id, name] = [partnerId.trim(), partnerName.trim()];
  return isPartner(toType) && id ? Object.assign(contact, { partnerId: id, partnerName: name }, name && { company: name }) : contact;
}
