/** Whom the actions of a rule write to. */
import type { App } from '#core/server/app.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { notes } from '#book/notes/server/door.ts';
import { customTypes } from '#book/records/server/door.ts';
import { DERIVED, fieldsOf, labelOf } from '#book/records/shared/columns.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _refTypesOf, isRefType, readRef } from '#book/records/shared/ref-routes.ts';
import { pluralLabel } from '#book/records/shared/type-label.ts';
import { actionsOf, type Rule } from '../shared/rule.ts';
import { recordTypeOf } from '../shared/triggers.ts';
import type { Firing } from './door.ts';
import { whoIs } from './rule-book.ts';

const needsPerson = 'This action needs a person';

/** The field in which records of the user's own type name the person to write to; a sentence where it can't be told. */
function personField({ use }: App, type: string): { field?: string; why?: string } {
  const definition = use(customTypes).all().get(type);
  const { fields = [], fieldTypes = {} } = definition ?? {};
  const naming = fields.filter((field) => isRefType(fieldTypes[field]) && _refTypesOf(fieldTypes[field]).includes('contact'));
  const field = naming.length === 1 ? naming[0] : naming.find((one) => comparable(one) === 'contact');
  if (field) return { field };
  const kind = pluralLabel(type, definition);
  if (!naming.length) return { why: `${needsPerson}, and ${kind} have no field that links to a contact.` };
  const named = naming.map((one) => `“${labelOf(one)}”`).join(' and ');
  return { why: `${kind} name people in ${named}. Rename the field of the one to write to “Contact”.` };
}

/** Who acted in a zone, the contact itself, the one that a lead became, a deal's main person, or whom a record of an own type names. */
export function contactOf({ app, type, rec, event, details }: Firing): Contact | null {
  const { store, use } = app;
  const visitor =
    event.startsWith('zone.') && (firstText(details, 'contactId') || use(notes).getContactIdByEmail(firstText(details, 'email')));
  const id = visitor || (type === 'contact' ? rec.id : firstText(rec, 'contactId'));
  if (id || !use(customTypes).all().has(type)) return store.get('contact', id);
  const { field } = personField(app, type);
  const [named, namedId = ''] = (field && readRef(rec[`${field}Ref`])) || [];
  return named === 'contact' ? store.get('contact', namedId) : null;
}

export function needContact(firing: Firing): Contact {
  const { app, type, event, details } = firing;
  const contact = contactOf(firing);
  if (contact) return contact;
  if (event.startsWith('zone.')) throw new Error(`${firstText(details, 'email') || 'whoever was on the zone'} is not among your contacts`);
  if (!app.use(customTypes).all().has(type)) throw new Error(`${whoIs(firing)} is not a contact`);
  const { field = '', why } = personField(app, type);
  throw new Error(why ?? `${whoIs(firing)} names no contact in “${labelOf(field)}”`);
}

const toPeople = ['flag_hot', 'enroll_sequence', 'draft', 'send_template', 'add_to_event'];

const peopleless: ReadonlyMap<string, string> = new Map([
  ['company', 'companies'],
  ['import_log', 'a whole import'],
]);

/** A field that stands on no record, and that the rule would watch or set. */
function workedOutField(rule: Omit<Rule, 'id'>): string | undefined {
  const watched = rule.trigger?.type === 'field.changed' ? rule.trigger.field : undefined;
  const set = actionsOf(rule).map((action) => (action.type === 'set_field' ? action.field : undefined));
  const derived = fieldsOf(DERIVED, recordTypeOf(rule)) ?? [];
  return derived.find((field) => field === watched || set.includes(field));
}

/** Why a rule could never fire, or one of its actions could never do anything, whichever record of its type it fires for. */
export function whyInVain(app: App, rule: Omit<Rule, 'id'>): string {
  const [type, actions] = [recordTypeOf(rule), actionsOf(rule).map((action) => action.type)];
  const workedOut = workedOutField(rule);
  if (workedOut) return `${labelOf(workedOut)} is worked out whenever it is shown: no rule can watch or set it. Pick another field.`;
  if (type !== 'opportunity' && actions.includes('move_stage'))
    return 'Only opportunities have a stage to move. Pick something that happens to an opportunity.';
  const isFromZone = rule.trigger?.type.startsWith('zone.');
  if (isFromZone || !actions.some((action) => toPeople.includes(action))) return '';
  const without = peopleless.get(type);
  if (without) return `${needsPerson}, and the rule is about ${without}. Let it watch contacts instead.`;
  const definition = app.use(customTypes).all().get(type);
  return definition && !definition.fields?.includes('contactId') ? (personField(app, type).why ?? '') : '';
}
