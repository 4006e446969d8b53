import { siteAddress, websiteOf } from '#book/records/shared/website.ts';
import type { Entry } from './client.ts';
import { plainText } from './plain-text.ts';

/** A value as text, empty when absent. */
export const text = (value: unknown): string =>
  value === null || value === undefined || typeof value === 'object' ? '' : String(value).trim();
export const partOf = (value: unknown, field: string): string => (value && typeof value === 'object' ? text((value as Entry)[field]) : '');
const first = (...values: unknown[]): string => values.map(text).find(Boolean) ?? '';
const lower = (...values: unknown[]): string => first(...values).toLowerCase();

export function timeOf(value: unknown): string {
  const time = Date.parse(text(value));
  return Number.isNaN(time) ? '' : new Date(time).toISOString();
}

/** Pipeline CRM writes a day as `2025/11/30`; any other text stays. */
export const isoDay = (written: string): string => written.replace(/^(\d{4})\/(\d\d)\/(\d\d)$/, '$1-$2-$3');

export function userName(user: unknown): string {
  return partOf(user, 'name') || partOf(user, 'full_name') || `${partOf(user, 'first_name')} ${partOf(user, 'last_name')}`.trim();
}

export type MappedCompany = Record<
  | 'pid'
  | 'name'
  | 'web'
  | 'site'
  | 'phone'
  | 'email'
  | 'description'
  | 'address'
  | 'city'
  | 'state'
  | 'postal'
  | 'country'
  | 'linkedIn'
  | 'owner'
  | 'createdAt',
  string
>;
export function mapCompany(entry: Entry): MappedCompany {
  const web = siteAddress(entry['web']);
  return {
    pid: text(entry['id']),
    name: text(entry['name']),
    web,
    site: websiteOf({ url: web }),
    phone: text(entry['phone1']),
    email: lower(entry['email']),
    description: plainText(entry['description']),
    address: [entry['address_1'], entry['address_2']].map(text).filter(Boolean).join(', '),
    city: text(entry['city']),
    state: text(entry['state']),
    postal: text(entry['postal_code']),
    country: text(entry['country']),
    linkedIn: text(entry['linked_in_url']),
    owner: userName(entry['owner']),
    createdAt: timeOf(entry['created_at']),
  };
}

export type MappedPerson = Record<
  | 'pid'
  | 'firstName'
  | 'lastName'
  | 'email'
  | 'email2'
  | 'phone'
  | 'mobile'
  | 'jobTitle'
  | 'linkedIn'
  | 'companyPid'
  | 'companyName'
  | 'city'
  | 'state'
  | 'kind'
  | 'leadStatus'
  | 'leadSource'
  | 'owner'
  | 'notes'
  | 'createdAt',
  string
>;
export function mapPerson(entry: Entry): MappedPerson {
  const linkedIn = text(entry['linked_in_url']);
  return {
    pid: text(entry['id']),
    firstName: text(entry['first_name']),
    lastName: text(entry['last_name']),
    email: lower(entry['email']),
    email2: lower(entry['email2'], entry['home_email']),
    phone: first(entry['phone'], entry['mobile'], entry['home_phone']),
    mobile: text(entry['mobile']),
    jobTitle: text(entry['position']),
    linkedIn: /linkedin\.com\//i.test(linkedIn) ? linkedIn : '',
    companyPid: first(entry['company_id'], partOf(entry['company'], 'id')),
    companyName: first(entry['company_name'], partOf(entry['company'], 'name')),
    city: first(entry['work_city'], entry['home_city']),
    state: first(entry['work_state'], entry['home_state']),
    kind: text(entry['type']),
    leadStatus: partOf(entry['lead_status'], 'name'),
    leadSource: partOf(entry['lead_source'], 'name'),
    owner: userName(entry['user']) || userName(entry['owner']),
    notes: plainText(entry['summary']),
    createdAt: timeOf(entry['created_at']),
  };
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export interface MappedDeal extends Record<
  | 'pid'
  | 'name'
  | 'amount'
  | 'stage'
  | 'companyPid'
  | 'companyName'
  | 'primaryPid'
  | 'closeDate'
  | 'closedAt'
  | 'owner'
  | 'source'
  | 'lossReason'
  | 'summary'
  | 'createdAt',
  string
> {
  percent: number | null;
  personPids: string[];
  archived: boolean;
}
export function mapDeal(entry: Entry): MappedDeal {
  const [value, percent] = [entry['value'], partOf(entry['deal_stage'], 'percent')];
  const ids = listOf(entry['person_ids']);
  return {
    pid: text(entry['id']),
    name: text(entry['name']),
    amount: text(value) && Number.isFinite(Number(value)) ? String(Number(value)) : '',
    stage: partOf(entry['deal_stage'], 'name'),
    percent: percent && Number.isFinite(Number(percent)) ? Number(percent) : null,
    companyPid: first(entry['company_id'], partOf(entry['company'], 'id')),
    companyName: first(entry['company_name'], partOf(entry['company'], 'name')),
    primaryPid: first(entry['primary_contact_id'], partOf(entry['primary_contact'], 'id')),
    personPids: (ids.length ? ids.map(text) : listOf(entry['people']).map((person) => partOf(person, 'id'))).filter(Boolean),
    closeDate: isoDay(text(entry['expected_close_date']).slice(0, 10)),
    closedAt: timeOf(entry['closed_time']),
    archived: Boolean(entry['is_archived']),
    owner: userName(entry['owner']),
    source: partOf(entry['source'], 'name'),
    lossReason: partOf(entry['deal_loss_reason'], 'name'),
    summary: plainText(entry['summary']),
    createdAt: timeOf(entry['created_at']),
  };
}

export type MappedNote = Record<
  'pid' | 'text' | 'category' | 'date' | 'rawDate' | 'author' | 'dealPid' | 'personPid' | 'companyPid',
  string
>;
export function mapNote(entry: Entry): MappedNote {
  const [title, body] = [text(entry['title']), plainText(entry['content'])];
  const isRepeated = body.toLowerCase().startsWith(title.toLowerCase());
  return {
    pid: text(entry['id']),
    text: body ? (title && !isRepeated ? `${title}\n\n${body}` : body) : title,
    category: partOf(entry['note_category'], 'name'),
    date: timeOf(entry['created_at']),
    rawDate: text(entry['created_at']),
    author: userName(entry['user']),
    dealPid: text(entry['deal_id']),
    personPid: text(entry['person_id']),
    companyPid: text(entry['company_id']),
  };
}
