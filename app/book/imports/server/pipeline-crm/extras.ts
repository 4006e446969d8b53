import { capital } from '#core/shared/capital.ts';
import type { Client, Entry } from './client.ts';
import { isoDay, partOf, text, userName } from './mapping.ts';
import { plainText } from './plain-text.ts';

export type Kind = 'company' | 'person' | 'deal';
export interface Extra {
  /** The field that it is kept under; the same for the same label every time. */
  key: string;
  label: string;
  value: string;
}
/** What the account calls its own fields, and the choices of their lists. */
export interface Meta {
  fields: { [Name in Kind]: Map<string, { name: string; type: string }> };
  choices: ReadonlyMap<string, string>;
  warnings: string[];
}

const kinds: readonly Kind[] = ['company', 'person', 'deal'];
const plural: { readonly [Name in Kind]: string } = { company: 'company', person: 'people', deal: 'deal' };

export async function loadMeta(client: Client): Promise<Meta> {
  const fields: Meta['fields'] = { company: new Map(), person: new Map(), deal: new Map() };
  const choices = new Map<string, string>();
  const warnings: string[] = [];
  for (const kind of kinds) {
    const read = await client.all(`/admin/${kind}_custom_field_labels`, {}, (entries) => {
      for (const { id, name, field_type: type } of entries)
        if (text(id)) fields[kind].set(text(id), { name: text(name) || `Pipeline field ${text(id)}`, type: text(type) });
    });
    if (!read.ok)
      warnings.push(
        `The names of the custom ${plural[kind]} fields could not be read (${read.error?.slice(0, 120)}); their values come in as "Pipeline field" and a number.`,
      );
  }
  if (!kinds.some((kind) => fields[kind].size)) return { fields, choices, warnings };
  const read = await client.all('/admin/custom_field_label_dropdown_entries', {}, (entries) => {
    for (const { id, name } of entries) choices.set(text(id), text(name));
  });
  if (!read.ok)
    warnings.push(
      `The choices of the dropdown fields could not be read (${read.error?.slice(0, 120)}); a dropdown comes in as its number.`,
    );
  return { fields, choices, warnings };
}

/** A value as people read it. */
export function word(value: unknown, type: string, choices: ReadonlyMap<string, string>): string {
  if (value === null || value === undefined || value === '') return '';
  if (Array.isArray(value))
    return value
      .map((one) => word(one, type === 'multi_select' ? 'dropdown' : type, choices))
      .filter(Boolean)
      .join('; ');
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  if (typeof value === 'object') return ['name', 'full_name', 'label', 'id'].map((field) => partOf(value, field)).find(Boolean) ?? '';
  const plain = text(value);
  if (type === 'dropdown' || type === 'multi_select') return choices.get(plain) || plain;
  if (type !== 'boolean') return isoDay(plain);
  return /^(?:true|1|yes)$/i.test(plain) ? 'Yes' : /^(?:false|0|no)$/i.test(plain) ? 'No' : plain;
}

/** "Key contact?" is kept under `keyContact`. */
export function keyOf(label: string): string {
  const words = label
    .normalize('NFC')
    .split(/[^\p{L}\p{M}\p{N}]+/u)
    .filter(Boolean);
  const key = words.map((one, at) => (at ? capital(one) : one.charAt(0).toLowerCase() + one.slice(1))).join('');
  return /^\d/.test(key) ? `field${key}` : key;
}

function extra(label: string, value: string): Extra[] {
  const key = keyOf(label);
  return key && value ? [{ key, label, value }] : [];
}

export function customValues(kind: Kind, entry: Entry, { fields, choices }: Meta): Extra[] {
  return Object.entries((entry['custom_fields'] as Entry | null) ?? {}).flatMap(([name, value]) => {
    const [, number] = /^custom_label_(\d+)$/.exec(name) ?? [];
    if (!number) return [];
    const field = fields[kind].get(number) ?? { name: `Pipeline field ${number}`, type: '' };
    return extra(field.name, word(value, field.type, choices));
  });
}

type Read = (entry: Entry) => string;
const plain =
  (field: string): Read =>
  (entry) =>
    text(entry[field]);
const lower =
  (field: string): Read =>
  (entry) =>
    text(entry[field]).toLowerCase();
const named =
  (field: string): Read =>
  (entry) =>
    partOf(entry[field], 'name');
const names =
  (field: string, between = '; '): Read =>
  (entry) =>
    Array.isArray(entry[field])
      ? entry[field]
          .map((one) => text(one) || userName(one))
          .filter(Boolean)
          .join(between)
      : '';
const isYes =
  (field: string): Read =>
  (entry) =>
    /^(?:true|1|yes)$/i.test(text(entry[field])) ? 'Yes' : '';
const joined =
  (...fields: string[]): Read =>
  (entry) =>
    fields
      .map((field) => text(entry[field]))
      .filter(Boolean)
      .join(', ');
const address = (before: string): Read =>
  joined(...['address_1', 'address_2', 'city', 'state', 'postal_code', 'country'].map((field) => before + field));
const phone =
  (field: string): Read =>
  (entry) =>
    [text(entry[field]), text(entry[field]) && text(entry[`${field}_desc`]) && `(${text(entry[`${field}_desc`])})`]
      .filter(Boolean)
      .join(' ');

const standard: { readonly [Name in Kind]: readonly (readonly [label: string, read: Read])[] } = {
  company: [
    ['Tags', names('tags', ', ')],
    ['Company email', lower('email')],
    ['Fax', plain('fax')],
    ['Postal code', plain('postal_code')],
    ['Phone 2', phone('phone2')],
    ['Phone 3', phone('phone3')],
    ['Phone 4', phone('phone4')],
    ['Phone type', plain('phone1_desc')],
    ['LinkedIn', plain('linked_in_url')],
    ['Facebook', plain('facebook_url')],
    ['Twitter', plain('twitter')],
    ['Instant message', plain('instant_message')],
  ],
  person: [
    ['Tags', names('predefined_contacts_tags', ', ')],
    ['Mobile', plain('mobile')],
    ['Home phone', plain('home_phone')],
    ['Fax', plain('fax')],
    ['Email 2', lower('email2')],
    ['Home email', lower('home_email')],
    ['Website', plain('website')],
    ['Work address', address('work_')],
    ['Home address', address('home_')],
    ['Lead status', named('lead_status')],
    ['Lead source', named('lead_source')],
    ['Pipeline type', plain('type')],
    ['Relationship', plain('relationship')],
    ['Key contact', isYes('is_key_contact')],
    ['Unsubscribed', isYes('unsubscribed')],
    ['Email bounced', isYes('bounced')],
    ['Last emailed', (entry) => isoDay(text(entry['last_emailed_at']).slice(0, 10))],
    ['Summary', (entry) => plainText(entry['summary'])],
    ['Facebook', plain('facebook_url')],
    ['Twitter', plain('twitter')],
    ['Instant message', plain('instant_message')],
  ],
  deal: [
    ['Tags', names('tags', ', ')],
    ['Probability', (entry) => text(entry['probability']) && `${text(entry['probability'])}%`],
    ['Currency', (entry) => partOf(entry['currency'], 'code')],
    ['Primary contact', (entry) => partOf(entry['primary_contact'], 'full_name')],
    ['People', names('people')],
    ['Collaborators', names('collaborators')],
    ['Loss reason notes', plain('deal_loss_reason_notes')],
    ['Won reason notes', plain('deal_won_reason_notes')],
    ['Address', address('')],
  ],
};

/** What the service knows of an entry and our records have no field for. */
export function standardValues(kind: Kind, entry: Entry): Extra[] {
  return standard[kind].flatMap(([label, read]) => extra(label, read(entry)));
}
