import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { callerMode } from '#core/server/caller-mark.ts';
import { phrase } from '#core/shared/phrase.ts';
import { newId, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { isFromOutside, keptFromOutside } from '#ai/mcp/server/door.ts';
import { plainValue } from '#ai/models/shared/answer-object.ts';
import { accountIdOf, accountWith, companies } from '#book/companies/server/door.ts';
import { isJoined } from '#book/companies/shared/joined.ts';
import { liftsOptOut } from '#book/contacts/shared/contact-status.ts';
import { moveContact } from '#book/contacts/shared/people-routes.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { deals } from '#book/deals/server/door.ts';
import { updateDeal } from '#book/deals/shared/deal-routes.ts';
import { DEAL_SUMMARY_FIELDS } from '#book/deals/shared/summary-fields.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { _customerWantOn } from '#book/record-page/shared/customer.ts';
import { duplicates, fieldFormats } from '#book/records/server/door.ts';
import { onTheClock } from '#book/records/shared/calendar-day.ts';
import { _rowVal, cellText } from '#book/records/shared/cell-value.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { displayName, personName } from '#book/records/shared/record-name.ts';
import { saveField } from '#book/records/shared/record-routes.ts';
import { updateActivity } from '#day/calendar/shared/activity-routes.ts';
import { customers } from '#mail/filing/server/door.ts';
import { isAiProtected } from '../../shared/protected-fields.ts';
import { aFlag, anObject, aText, inputOf, type ToolInput } from '../../shared/tool.ts';
import { ToolRefusal, type AiTool, type ToolCall } from '../door.ts';
import { accountFor, accountMeant, aRecord, idIn, recordIn, kindInWords, recordWith, typeIn, typeNamed, type Target } from './arguments.ts';
import { movedTo } from './activity-times.ts';
import { _aiUpdateOpportunity, changeOf, readDealFields } from './deal-update.ts';
import { registeredFields, saysNothing, storedKeys, valueMeant } from './field-rules.ts';
import { audit, touched } from './audit.ts';
import { addNote, createTask, logEmailSend } from './noting.ts';
import { linking, removeRecord } from './linking.ts';

function fieldsIn({ fields: given }: ToolInput): Fields {
  const isPair = (one: unknown): boolean => firstText(Object(one), 'field', 'name') !== '' && 'value' in Object(one);
  const isPairs = Array.isArray(given) && given.every(isPair);
  const fields = isPairs ? Object.fromEntries(given.map((one) => [firstText(one, 'field', 'name'), one.value])) : given;
  if (!fields || typeof fields !== 'object' || Array.isArray(fields) || !Object.keys(fields).length)
    throw new ToolRefusal('Give fields: an object from the name of each field to its value.');
  return fields as Fields;
}

/** `accountType`, `isCustomer` and `customer` all stand for the one flag of a company, which a partner doesn't have. */
const isCustomerFlag = (type: string, key: string): boolean => isAccount(type) && /^(accountType|isCustomer|customer)$/i.test(key);

/** A person has no such flag: it would be kept where nobody sees it. A field of the user's own may be called so. */
const isOfCompany = (app: App, type: string, key: string): boolean =>
  (type === 'contact' || type === 'lead') && isCustomerFlag('company', key) && !registeredFields(app, type).includes(key);
const onCompany = 'a person is a customer through their company: set accountType on that';

/** Models put the parts of an address or several phones into one field. */
const isNested = (value: unknown): boolean => typeof value === 'object' && value !== null && !Array.isArray(value);

/** Nobody gets onto a list by a field of it. */
const isMembers = (type: string, value: unknown): boolean => type === 'list' && Array.isArray(value);
const byLinks = 'who is on a list is put there by link_records, from the list’s id';

/** A new record's fields under their stored names and in their stored form. */
async function readNew(app: App, type: TableName, given: Fields): Promise<Fields> {
  const keyOf = storedKeys(app, type);
  const named = Object.fromEntries(
    Object.entries(given)
      .map(([name, value]) => [keyOf(name), valueMeant(app, type, keyOf(name), value)] as const)
      .filter(([key, value]) => !isAiProtected(key) && value !== undefined),
  );
  const { updates, refusals } = type === 'opportunity' ? readDealFields(named, '', new Date(app.now())) : { updates: named, refusals: [] };
  if (refusals.length) throw new ToolRefusal(`Nothing was staged. Could not use: ${refusals.join('; ')}`);
  const nested = Object.keys(named).filter((key) => isNested(named[key]));
  if (nested.length) throw new ToolRefusal(`Nothing was staged. Give each part as a field of its own: ${nested.join(', ')}`);
  const people = Object.keys(named).find((key) => isMembers(type, named[key]));
  if (people) throw new ToolRefusal(`Nothing was staged. Leave out ${people}: ${byLinks}.`);
  const misplaced = Object.keys(named).filter((key) => isOfCompany(app, type, key));
  if (misplaced.length) throw new ToolRefusal(`Nothing was staged. Leave out ${misplaced.join(', ')}: ${onCompany}`);
  const fields = app
    .use(fieldFormats)
    .readTyped(type, { ...(type === 'opportunity' && { stage: 'Prospecting' }), ...updates } as AnyRecord);
  if (typeof fields === 'string') throw new ToolRefusal(`Nothing was staged. ${fields}`);

  for (const key of Object.keys(fields).filter((one) => isCustomerFlag(type, one))) {
    const isCustomer = _customerWantOn(fields[key]);
    if (isCustomer !== undefined && type === 'company') fields['customerOverride'] = isCustomer ? 'on' : 'off';
    delete fields[key];
  }
  if (!['contact', 'opportunity', 'lead'].includes(type)) return fields;
  if (type === 'contact' && !personName(fields)) {
    const { first, last } = splitName(firstText(fields, 'name'));
    Object.assign(fields, { firstName: first, lastName: last });
  }
  const { companyId, companyName, ...rest } = fields;
  const company = text(rest['company'] ?? companyName);
  const account = accountWith(app.store, text(companyId)) ?? (text(companyId) ? undefined : await accountMeant(app, company));
  if (typeof account === 'string') throw new ToolRefusal(`Nothing was staged. ${account}`);
  return { ...rest, ...(account ? { companyId: account.id, company: account.name } : company && { company }) };
}

const createRecord: AiTool = {
  name: 'create_record',
  description:
    'Creates one new record of any type. Where the answer says that it is staged, it waits in the review card for the user’s yes: say so. Call it once for each record. For a contact give firstName, lastName and company.',
  input_schema: inputOf(
    {
      entityType: aRecord['entity_type'],
      fields: anObject('The fields, by name.'),
      anyway: aFlag('Adds it though one like it is on file; only on the user’s word.'),
    },
    'entityType',
    'fields',
  ),
  async run(input, { app, actions }) {
    const type = typeNamed(app, typeIn(input));
    if (['note', 'activity'].includes(type)) throw new ToolRefusal('Use add_note for a note, and create_task for a task.');
    const fields = app.store.shape(type, await readNew(app, type, fieldsIn(input)));
    const label = displayName(type, fields);
    if (!label) throw new ToolRefusal(`Nothing was staged: give the ${kindInWords(app, type)} a name.`);
    const repeats = await app.use(duplicates)._findDuplicates(type, fields);
    const id = newId(`${type.slice(0, 1).toUpperCase()}${type.slice(1, 4)}-`, 8);
    // The review card belongs to the chat. An outside assistant asks in its own window, before it calls.
    const staged = !isFromOutside();
    const isKept = await keptFromOutside(app);
    const nameOf = ({ id: known, record }: (typeof repeats)[number]): string =>
      isKept({ ...record, id: known }) ? 'in the user’s own life' : `${displayName(type, record)} (id: ${known})`;
    const known = repeats.map(nameOf).join(', ');
    if (!staged && known && input['anyway'] !== true)
      throw new ToolRefusal(
        `Nothing was added: ${label} may be on file already: ${known}. Ask the user, then change that one or give anyway.`,
      );
    const row = { ...fields, ...madeIn(callerMode(), type, fields), id, ...(staged && { _pendingConfirm: true }) };
    await app.store.put(type, row, { reason: `${staged ? 'staged' : 'added'} by the AI` });
    // A partner may be meant.
    if (isJoined(type)) await app.use(companies).joinNamed(type, [id]);
    if (type === 'opportunity') {
      await app.use(deals).joinPeople([id]);
      // Who is named without an account buys for the one where they work.
      const account = text(fields['company']) ? undefined : accountWith(app.store, accountIdOf(app.store, app.store.get(type, id) ?? row));
      if (account) await app.store.patch(type, id, { companyId: account.id, ...(account.type === 'company' && { company: account.name }) });
    }
    const record: AnyRecord = app.store.get(type, id) ?? row;
    audit(app, 'create', { type, record, label }, { staged });
    if (staged) actions.push({ type: 'pending_create', entityType: type, entityId: id, label, record, duplicates: repeats });
    const place = phrase(' at ', type !== 'company' && record['company']);
    return `✓ ${staged ? 'Staged' : 'Added'} the ${kindInWords(app, type)} ${label}${place}${staged ? ' for review' : ''} (id: ${id}).${phrase(' It may repeat: ', known, '.')}`;
  },
};

/** Each field goes the way of a cell that the user typed into. Gives what changed and what did not, in words. */
async function setFields(app: App, { type, record }: Target, given: Fields): Promise<{ changes: string[]; refusals: string[] }> {
  const said = { changes: [] as string[], refusals: [] as string[] };
  const keyOf = storedKeys(app, type);
  for (const [name, value] of Object.entries(given)) {
    const field = keyOf(name);
    const meant = valueMeant(app, type, field, value);
    const account =
      type === 'contact' && /^company(Id)?$/.test(field)
        ? await accountFor(app, record, { [field === 'company' ? 'name' : 'id']: cellText(meant) })
        : undefined;
    if (isAiProtected(field)) {
      said.refusals.push(`${name} (protected)`);
    } else if (meant === undefined) {
      said.refusals.push(`${name} "${cellText(value)}" (${saysNothing})`);
    } else if (isNested(meant)) {
      said.refusals.push(`${name} (give each part as a field of its own)`);
    } else if (isMembers(type, meant)) {
      said.refusals.push(`${name} (${byLinks})`);
    } else if (type === 'partner' && isCustomerFlag(type, field)) {
      said.refusals.push(`${name} (a partner is neither customer nor prospect)`);
    } else if (isOfCompany(app, type, field)) {
      said.refusals.push(`${name} (${onCompany}${phrase(', ', firstText(record, 'companyId'))})`);
    } else if (isCustomerFlag(type, field)) {
      const { ok, msg } = await app.use(customers)._aiSetAccountType(record, value);
      (ok ? said.changes : said.refusals).push(msg.replace(/^✓ /, ''));
    } else if (type === 'contact' && liftsOptOut(record, { [field]: cellText(value) }).length) {
      said.refusals.push(`${name} (they opted out, and only the user lifts that, on the page of the contact)`);
    } else if (type === 'activity' && /^(dueDate|meeting(Start|End))$/.test(field) && cellText(meant)) {
      const updates = movedTo({ ...record }, field, cellText(meant), new Date(app.now()));
      if (updates) {
        const { activity } = await askSelf(app, updateActivity, { action: 'update', activityId: record.id, updates });
        said.changes.push(changeOf(field, onTheClock(record[field]), onTheClock(_rowVal(activity, field))));
      } else
        said.refusals.push(`${name} "${cellText(value)}" (give the day as YYYY-MM-DD, and that of a meeting’s start or end with its hour)`);
    } else if (typeof account === 'string') {
      said.refusals.push(`${name} "${cellText(value)}" (${account})`);
    } else if (account) {
      // By its id: of two accounts that are called alike, it is the one that is meant.
      const { company } = await askSelf(app, moveContact, { contactId: record.id, toCompanyId: account.id });
      said.changes.push(changeOf('company', record['company'], company.name));
    } else {
      const saved = await app.api(saveField, { entityType: type, entityId: record.id, field, value: cellText(meant) });
      if (saved.ok) said.changes.push(changeOf(field, _rowVal(record, field), saved.value));
      else said.refusals.push(`${name}: ${saved.error}`);
    }
  }
  return said;
}

const updateRecord: AiTool = {
  name: 'update_record',
  description:
    'Changes fields of one record; an empty text clears a field. On a company, accountType makes it a customer or a prospect. On a deal: stage, amount, closeDate, nextStep, nextStepDate, probability, reason.',
  input_schema: inputOf({ ...aRecord, fields: anObject('Only the fields that change, by name.') }, 'entity_type', 'entity_id', 'fields'),
  async run(input, call) {
    const fields = fieldsIn(input);
    const dealId = /^(opportunity|deal)$/i.test(typeIn(input)) ? idIn(input, 'entity_id', 'entityId', 'id') : '';
    const target = dealId && !call.app.store.get('opportunity', dealId) ? undefined : await recordIn(input, call);
    if (!target || target.type === 'opportunity') {
      const { ok, msg, updates, changes } = await _aiUpdateOpportunity(call.app, target?.record.id ?? dealId, fields);
      if (!ok || !target) throw new ToolRefusal(msg);
      touched(call, 'update', target, { updates, changes });
      return msg;
    }
    const { changes, refusals } = await setFields(call.app, target, fields);
    if (!changes.length) throw new ToolRefusal(`Nothing to change on ${target.label} -- could not use: ${refusals.join('; ')}`);
    touched(call, 'update', target, { changes });
    return `✓ Updated ${target.label}: ${changes.join('; ')}${phrase('. Not changed: ', refusals.join('; '))}`;
  },
};

/** The deal that is named, the one that the conversation is about, or the one open deal of that account. */
async function dealIn(input: ToolInput, { app, entityType, entityId }: ToolCall): Promise<Target> {
  const id = idIn(input, 'opportunity_id', 'entity_id') || (entityType === 'opportunity' ? entityId : '');
  const open = !id && entityType === 'company' ? (await app.store.find('opportunity', { companyId: entityId })).filter(isOpen) : [];
  if (open.length > 1) throw new ToolRefusal(`Which deal? ${open.map((deal) => `${deal.name} (id: ${deal.id})`).join(', ')}`);
  return recordWith(app, 'opportunity', id || (open[0]?.id ?? ''));
}

const updateDealSummary: AiTool = {
  name: 'update_deal_summary',
  description:
    'Sets the qualification of a deal: budget, risks, next steps, objections, timeline and the others. Give only what changes; an empty text clears a field.',
  input_schema: inputOf({
    opportunity_id: aText('The deal’s id.'),
    ...Object.fromEntries(
      DEAL_SUMMARY_FIELDS.map((field) => [field.key, aText(field.type === 'enum' ? `One of: ${field.options.join(', ')}.` : field.label)]),
    ),
  }),
  async run(input, call) {
    const target = await dealIn(input, call);
    const [set, refusals]: [{ [key: string]: string }, string[]] = [{}, []];
    for (const field of DEAL_SUMMARY_FIELDS.filter(({ key }) => key in input)) {
      const written = cellText(input[field.key]).trim().slice(0, 2000);
      const value =
        field.type === 'enum' && written ? field.options.find((option) => option.toLowerCase() === written.toLowerCase()) : written;
      if (field.type !== 'enum' && written && !plainValue(field.key, written)) refusals.push(`${field.key} "${written}" (${saysNothing})`);
      else if (value !== undefined) set[field.key] = value;
      else if (field.type === 'enum') refusals.push(`${field.key} "${written}" (one of: ${field.options.join(', ')})`);
    }
    if (!Object.keys(set).length)
      throw new ToolRefusal(`Nothing to change on ${target.label}${phrase(' -- could not use: ', refusals.join('; '))}`);
    const before: Fields = Object(target.record['dealSummary']);
    await askSelf(call.app, updateDeal, {
      action: 'update',
      oppId: target.record.id,
      updates: { dealSummary: { ...(before as typeof set), ...set } },
    });
    const changes = Object.entries(set).map(([key, value]) => changeOf(key, before[key], value));
    touched(call, 'update', target, { dealSummary: set, changes });
    return `✓ Updated the analysis of ${target.label}: ${changes.join('; ')}${phrase('. Not changed: ', refusals.join('; '))}`;
  },
};

export const writingTools: AiTool[] = [
  createRecord,
  updateRecord,
  updateDealSummary,
  addNote,
  createTask,
  logEmailSend,
  linking('link', 'Links two records of any types, so that each shows on the other’s page.'),
  linking('unlink', 'Removes the link between two records; both stay.'),
  removeRecord,
];
