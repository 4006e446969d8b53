import type { Store } from '#core/server/store.ts';
import { isTableName } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { typeLabel } from '#day/calendar/shared/activity-types.ts';
import type { TaskRow } from '../../shared/morning-brief.ts';
import type { Lookup, TaskLink, TaskWho } from '../door.ts';

export function _taskWhoCtx(
  { get }: Pick<Store, 'get'>,
  { nameOf = (person) => displayName('contact', person) }: Partial<Pick<TaskWho, 'nameOf'>> = {},
): TaskWho {
  return {
    peopleById: lookup((id) => get('lead', id) ?? get('contact', id)),
    coById: lookup((id) => accountWith({ get }, id)?.name ?? null),
    oppsById: lookup((id) => get('opportunity', id)),
    notesById: lookup((id) => get('note', id)),
    recordName(type, id) {
      const record = isTableName(type) ? get(type, id) : null;
      return record ? displayName(type, record) : '';
    },
    nameOf,
  };
}

function lookup<Value>(read: (id: string) => Value | null): Lookup<Value> {
  const known = new Map<string, Value | undefined>();
  return {
    get(id) {
      if (!known.has(id)) known.set(id, read(id) ?? undefined);
      return known.get(id);
    },
    set: (id, value) => void known.set(id, value),
  };
}

const nowhere: TaskLink = { linkedType: '', linkedId: '', linkedName: '', company: '', via: '' };

/** The person that a task is about, with what names them. Those that it only mentions come last. */
function personOf({ entityType = '', entityId = '', ...task }: Partial<Activity>, who: TaskWho): { id: string; via: string } | undefined {
  const isPerson = entityType === 'contact' || entityType === 'lead';
  const named = [
    { id: isPerson ? entityId : '', via: 'record' },
    { id: task.contactId ?? '', via: 'contact' },
    { id: task.contactIds?.[0] ?? '', via: 'contacts' },
    { id: task.mentions?.find(({ type }) => type === 'contact' || type === 'lead')?.id ?? '', via: 'mention' },
  ];
  return named.find(({ id }) => id && who.peopleById.get(id));
}

/** Whom or what a task is about, the most particular first: a person, a deal, another record, the account, whoever it mentions. */
export function _taskWhoWhere(task: Partial<Activity>, who: TaskWho): TaskLink {
  const { entityType = '', entityId = '', companyId = '' } = task;
  const person = personOf(task, who);
  const isMentioned = person?.via === 'mention';
  return (
    (person && !isMentioned && ofPerson(task, person, who)) ||
    ofDeal(task, who) ||
    ofNote(task, who) ||
    ofAccount(isAccount(entityType) && entityId ? entityId : companyId, who) ||
    (person && { ...personLink(person.id, who), company: '', via: person.via }) ||
    ofRecord(task, who) ||
    nowhere
  );
}

function personLink(id: string, who: TaskWho): Pick<TaskLink, 'linkedType' | 'linkedId' | 'linkedName'> {
  const linkedType = who.recordName('lead', id) ? 'lead' : 'contact';
  return { linkedType, linkedId: id, linkedName: who.nameOf(who.peopleById.get(id)!) };
}

function ofPerson({ companyId = '' }: Partial<Activity>, { id, via }: { id: string; via: string }, who: TaskWho): TaskLink {
  const person = who.peopleById.get(id)!;
  const company = who.coById.get(companyId) || firstText(person, 'company') || (who.coById.get(firstText(person, 'companyId')) ?? '');
  return { ...personLink(id, who), company, via };
}

function ofDeal(task: Partial<Activity>, who: TaskWho): TaskLink | undefined {
  const { entityType, entityId = '', companyId = '' } = task;
  const deal = who.oppsById.get(task.opportunityId || task.oppId || (entityType === 'opportunity' ? entityId : ''));
  if (!deal) return undefined;
  const company = who.coById.get(companyId) || deal.company || (who.coById.get(deal.companyId ?? '') ?? '');
  return { linkedType: 'opportunity', linkedId: deal.id, linkedName: deal.name || company, company, via: 'deal' };
}

/** A task that was written in a note is about what the note is about. */
function ofNote({ entityType, entityId = '' }: Partial<Activity>, who: TaskWho): TaskLink | undefined {
  const note = entityType === 'note' ? who.notesById.get(entityId) : undefined;
  if (!note?.entityType || note.entityType === 'note' || !note.entityId) return undefined;
  const about = { entityType: note.entityType, entityId: note.entityId, companyId: note.companyId ?? '' };
  return { ..._taskWhoWhere(about, who), via: 'note' };
}

function ofAccount(id: string, who: TaskWho): TaskLink | undefined {
  const name = who.coById.get(id);
  const linkedType = who.recordName('company', id) ? 'company' : 'partner';
  return name ? { linkedType, linkedId: id, linkedName: name, company: name, via: 'account' } : undefined;
}

function ofRecord({ entityType = '', entityId = '', entityName }: Partial<Activity>, who: TaskWho): TaskLink | undefined {
  const linkedName = entityType && entityId && entityType !== 'note' ? who.recordName(entityType, entityId) || entityName : '';
  return linkedName ? { linkedType: entityType, linkedId: entityId, linkedName, company: '', via: 'record' } : undefined;
}

export const detailOf = (task: Partial<Activity> & { body?: string; note?: string }): string =>
  String(task.notes || task.description || task.body || task.details || task.note || '');

/** A task as the lists of the day show it. */
export function _taskRow(task: Activity, who: TaskWho, dueDate = ''): TaskRow {
  const { via, ...link } = _taskWhoWhere(task, who);
  return {
    id: task.id,
    subject: task.subject || task.title || typeLabel(task.activityType ?? '') || 'Task',
    activityType: task.activityType ?? '',
    detail: detailOf(task),
    who: [...new Set([link.linkedName, link.company])].filter(Boolean).join(' · '),
    ...link,
    linkedVia: via,
    ...(dueDate && { dueDate }),
  };
}
