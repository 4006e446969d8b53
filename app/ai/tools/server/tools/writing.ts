import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { callerMark, callerMode } from '#core/server/caller-mark.ts';
import { phrase } from '#core/shared/phrase.ts';
import { newId, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { isFromOutside, keptFromOutside } from '#ai/mcp/server/door.ts';
import { aiAudit } from '#ai/models/server/door.ts';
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
import { notes } from '#book/notes/server/door.ts';
import { _customerWantOn } from '#book/record-page/shared/customer.ts';
import { duplicates, fieldFormats } from '#book/records/server/door.ts';
import { localDay, onTheClock } from '#book/records/shared/calendar-day.ts';
import { _rowVal, cellText } from '#book/records/shared/cell-value.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { displayName, personName } from '#book/records/shared/record-name.ts';
import { deleteRecord, linkRecords, saveField } from '#book/records/shared/record-routes.ts';
import { createActivity, placeOn, updateActivity } from '#day/calendar/shared/activity-routes.ts';
import { customers } from '#mail/filing/server/door.ts';
import { withBreaks, withoutMarks } from '#ai/models/shared/own-words.ts';
import { isAiProtected } from '../../shared/protected-fields.ts';
import { aFlag, anObject, aText, inputOf, type RecordTouched, type ToolInput } from '../../shared/tool.ts';
import { ToolRefusal, type AiTool, type ToolCall } from '../door.ts';
import { accountFor, accountMeant, aRecord, idIn, recordIn, recordWith, typeIn, typeNamed, type Target } from './arguments.ts';
import { dueDay, movedTo } from './activity-times.ts';
import { _aiUpdateOpportunity, _oppDate, changeOf, readDealFields } from './deal-update.ts';
import { registeredFields, saysNothing, storedKeys, valueMeant } from './field-rules.ts';

/** Writes what a tool did to a record into the AI's audit log. */
export function audit(app: App, actionType: string, { type, record, label }: Target, details: Fields = {}): void {
  const chatType = callerMark() || 'dashboard';
  app.use(aiAudit).logAiAction({ chatType, actionType, entityType: type, entityId: record.id, entityLabel: label, details });
}

/** The same, and the screen gets a button that opens the record. */
function touched({ app, actions }: ToolCall, how: RecordTouched['type'], target: Target, details?: Fields): void {
  audit(app, how, target, details);
  actions.push({ type: how, entityType: target.type, entityId: target.record.id, label: target.label });
}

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
  const people = type === 'list' && Object.keys(named).find((key) => Array.isArray(named[key]));
  if (people)
    throw new ToolRefusal(`Nothing was staged. Leave out ${people}: who is on a list is put there by link_records, from the list’s id.`);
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
    if (!label) throw new ToolRefusal(`Nothing was staged: give the ${type} a name.`);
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
    return `✓ ${staged ? 'Staged' : 'Added'} the ${type} ${label}${place}${staged ? ' for review' : ''} (id: ${id}).${phrase(' It may repeat: ', known, '.')}`;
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

const addNote: AiTool = {
  name: 'add_note',
  description: 'Adds a note to a record, also of a call or a meeting that has been. It bears today’s date: name another day in the text.',
  input_schema: inputOf({ ...aRecord, text: aText('The note.') }, 'text'),
  async run(input, call) {
    const [target, words] = [await recordIn(input, call), withoutMarks(withBreaks(firstText(input, 'text', 'note')))];
    if (!words) throw new ToolRefusal('What should the note say? Give its text.');
    const note = await call.app
      .use(notes)
      .addNoteToEntity(target.type, target.record.id, { text: words, origin: 'entity-note', source: 'ai' });
    if (!note) throw new Error('the note could not be saved');
    touched(call, 'note', target, { noteId: note.id });
    return `✓ Note added to ${target.label}.`;
  },
};

const createTask: AiTool = {
  name: 'create_task',
  description: 'Adds an open task, on a record or on none.',
  input_schema: inputOf(
    { subject: aText('What is to be done.'), due_date: aText('YYYY-MM-DD. A task has no hour: name one in the subject.'), ...aRecord },
    'subject',
  ),
  async run(input, call) {
    // One that waited for its yes is still due on the day that was meant.
    const asked = new Date(call.heldAt ?? call.app.now());
    const [subject, dueDate] = [firstText(input, 'subject'), dueDay(firstText(input, 'due_date'), asked)];
    if (!subject || dueDate === null) throw new ToolRefusal('No task was added: give a subject, and the due date as YYYY-MM-DD.');
    if (dueDate && dueDate < localDay(asked))
      throw new ToolRefusal(
        `No task was added: ${dueDate} is past, for today is ${localDay(asked)}. What has been done, such as a call, is a note: use add_note.`,
      );
    const target = idIn(input, 'entity_id', 'entityId') || call.entityId ? await recordIn(input, call) : undefined;
    const activity = {
      activityType: 'task',
      subject,
      dueDate,
      status: 'open',
      source: 'ai',
      ...(target && placeOn(target.type, target.record)),
    };
    await askSelf(call.app, createActivity, { action: 'create', activity });
    if (target) touched(call, 'note', target, { task: subject });
    return `✓ Task added${phrase(' on ', target?.label)}: ${subject}${phrase(', due ', dueDate)}.`;
  },
};

const logEmailSend: AiTool = {
  name: 'log_email_send',
  description: 'Notes on a contact that the user has sent them an e-mail by other means. It sends nothing.',
  input_schema: inputOf(
    {
      contact_id: aText('The contact’s id.'),
      subject: aText('The subject.'),
      body: aText('The text, where it is known.'),
      sent_on: aText('YYYY-MM-DD, where it went before today.'),
    },
    'contact_id',
    'subject',
  ),
  async run(input, call) {
    const target = await recordWith(call.app, 'contact', idIn(input, 'contact_id', 'entity_id') || call.entityId);
    const [subject, to, companyId] = [
      firstText(input, 'subject'),
      firstText(target.record, 'email').toLowerCase(),
      firstText(target.record, 'companyId'),
    ];
    if (!subject) throw new ToolRefusal('Nothing was logged: give the subject.');
    const mail = {
      contactId: target.record.id,
      contactEmail: to,
      contactName: target.label,
      companyId,
      to,
      subject,
      body: firstText(input, 'body'),
    };
    const asked = new Date(call.heldAt ?? call.app.now());
    const day = _oppDate(plainValue('date', firstText(input, 'sent_on')), asked);
    if (day === null) throw new ToolRefusal('Nothing was logged: give sent_on as YYYY-MM-DD.');
    const sentAt = (day && day < localDay(asked) ? new Date(`${day}T12:00`) : asked).toISOString();
    await call.app.store.put('email_send', { id: newId('Send-', 6), ...mail, status: 'sent', kind: 'logged', source: 'ai', sentAt });
    touched(call, 'note', target, { logged: subject });
    return `✓ Logged "${subject}" as sent to ${target.label}.`;
  },
};

async function bothIn(app: App, input: ToolInput): Promise<[from: Target, to: Target]> {
  const [from, to] = [await recordWith(app, '', firstText(input, 'from_id')), await recordWith(app, '', firstText(input, 'to_id'))];
  if (from.record.id === to.record.id) throw new ToolRefusal('Give two different records.');
  return [from, to];
}

function linking(action: 'link' | 'unlink', description: string): AiTool {
  return {
    name: `${action}_records`,
    description,
    input_schema: inputOf({ from_id: aText('The id of one record.'), to_id: aText('The id of the other.') }, 'from_id', 'to_id'),
    async foresee(input, { app }) {
      const [from, to] = await bothIn(app, input);
      return `${action}s ${from.label} and ${to.label}`;
    },
    async run(input, call) {
      const [from, to] = await bothIn(call.app, input);
      await askSelf(call.app, linkRecords, { type: from.type, action, fromId: from.record.id, toId: to.record.id });
      touched(call, 'link', from, { [action]: to.record.id });
      return `✓ ${from.label} and ${to.label} are ${action === 'link' ? 'linked' : 'no longer linked'}.`;
    },
  };
}

/** Never the record of the conversation for want of an id. */
const named = (app: App, input: ToolInput): Promise<Target> =>
  recordWith(app, typeIn(input), firstText(input, 'entity_id', 'entityId', 'id'));

const removeRecord: AiTool = {
  name: 'delete_record',
  description: 'Deletes one record. Only when the user asks for exactly that.',
  input_schema: inputOf(aRecord, 'entity_type', 'entity_id'),
  async foresee(input, { app }) {
    const { type, label } = await named(app, input);
    return `deletes the ${type} ${label}`;
  },
  async run(input, { app }) {
    const target = await named(app, input);
    await askSelf(app, deleteRecord, { entityType: target.type, entityId: target.record.id });
    audit(app, 'delete', target);
    return `✓ Deleted the ${target.type} ${target.label}.`;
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
