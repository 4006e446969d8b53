// What of a record may travel into a room.
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { _splitTech, oldTechText, techStackOf } from '#book/companies/shared/tech-stack.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { valueKindOf } from '#book/records/shared/typed-field.ts';
import { _shareStripInternal } from '#mail/inbox/shared/summary-rules.ts';

const words = (list: string): string[] => list.trim().split(/\s+/);
const person =
  words(`id firstName lastName name email altEmail phone mobile workPhone directPhone title jobTitle company linkedinProfile linkedIn
  linkedinUrl url personCity personState city state country`);
const written = words('id author authorEmail createdAt date');
const mail = words('id subject body html direction kind status sentAt receivedAt contactName contactEmail');

const account =
  words(`id name url phone street city state zip industry revenue employees description tech_stack companyName companyUrl companyPhone
      companyAddress companyCity companyState companyZip companyCountry companyLinkedinUrl companyRevenue companyEmployees companyIndustry
      companyDescription partnerType`);

/** A type that is not named here travels whole. */
export const _SHARE_PAYLOAD_ALLOW: ReadonlyMap<string, readonly string[]> = new Map([
  ['company', account],
  ['partner', account],
  ['vendor', account],
  ['org', words('id name url description productInfo')],
  ['contact', person],
  ['lead', person],
  ['opportunity', words('id name amount value stage stageEnteredAt status closeDate product products company contactName createdAt')],
  ['note', [...written, ...words('title text content noteType kind isTranscript mentions')]],
  ['activity', [...written, ...words('activityType type subject description')]],
  ['document', words('id filename mimeType size uploadedAt docCategory data')],
  ['email', mail],
  ['email_send', mail],
  ['email_thread', [...mail, 'summary', 'count']],
]);

/** The keys of each row of a list; null where the rows are short texts. A list that is not named here stays behind. */
export const _SHARE_ROW_ALLOW: ReadonlyMap<string, readonly string[] | null> = new Map([
  ['company.tech_stack', null],
  ['partner.tech_stack', null],
  ['vendor.tech_stack', null],
  ['opportunity.products', null],
  ['note.mentions', ['type', 'id', 'label']],
]);

/** Names and words: many lists are put in order and searched by these, whatever type they belong to. */
const texts = new Set([..._SHARE_PAYLOAD_ALLOW.values()].flat().concat(words('label category htmlBody notes')));
// Some types hold more than a text under these.
for (const field of words('tech_stack products mentions summary data value size count')) texts.delete(field);

export const hasValue = (value: unknown): boolean => value !== undefined && value !== null && value !== '';

function projectRow(row: unknown, keys: readonly string[] | null): unknown {
  if (!keys) return text(row).slice(0, 200);
  const fields = Object.entries(typeof row === 'object' && row ? row : {}).filter(([key, value]) => keys.includes(key) && text(value));
  return Object.fromEntries(fields.map(([key, value]) => [key, String(value).slice(0, 400)]));
}

function projectValue(path: string, value: unknown): unknown {
  if (Array.isArray(value)) {
    const keys = _SHARE_ROW_ALLOW.get(path);
    return keys === undefined ? undefined : value.slice(0, 200).map((row) => projectRow(row, keys));
  }
  if (typeof value === 'object') return undefined;
  return path === 'email_thread.summary' ? _shareStripInternal(String(value ?? '')) : value;
}

/** What the account uses is kept by category; in a room it is a list. Who wrote something is told there under one name. */
function valueOf(type: string, record: Fields, field: string): unknown {
  if (field === 'author') return firstText(record, 'author', 'createdBy');
  // A meeting to come is on its own day, and not on the one on which it was put down.
  if (type === 'activity' && field === 'date') return firstText(record, 'meetingStart', 'dueDate', 'date');
  return field === 'tech_stack' ? [...Object.values(techStackOf(record)), oldTechText(record)].flatMap(_splitTech) : record[field];
}

/** `allowed` stands in for the type's own list, where the owner picked the fields. */
export function _shareProjectPayload(
  type: string,
  record: Fields,
  allowed: readonly string[] | undefined = _SHARE_PAYLOAD_ALLOW.get(type),
): Fields {
  if (!allowed) return record;
  const fields = allowed.map((field) => [field, projectValue(`${type}.${field}`, valueOf(type, record, field))] as const);
  const payload = Object.fromEntries(fields.filter(([, value]) => hasValue(value)));
  if (payload['contactEmail']) return payload;
  // Never the whole header, which may name everybody who was copied.
  const header = firstText(record, ...(record['direction'] === 'inbound' ? ['from', 'addr'] : ['to']), 'contactEmail');
  const contactEmail = _emailHeaderAddrs(header)[0]?.email;
  return contactEmail ? { ...payload, contactEmail } : payload;
}

/**
 * A field that another install sent, as this one would have sent it. One that holds anything else would stop every list that it
 * comes into: a name that is a number can't be put in order, and a list that is none can't be gone through.
 */
export function _shareReadValue(type: string, key: string, value: unknown): unknown {
  if (!_SHARE_PAYLOAD_ALLOW.has(type) && !texts.has(key)) return Array.isArray(value) ? value.filter((row) => row !== null) : value;
  const read = projectValue(`${type}.${key}`, value);
  const isFigure = typeof read === 'number' && (key === 'value' || key === 'size' || ![undefined, 'date'].includes(valueKindOf(key)));
  const isMark = typeof read === 'boolean' && /^is[A-Z]/.test(key);
  return !hasValue(read) || typeof read === 'object' || isFigure || isMark ? read : String(read);
}
