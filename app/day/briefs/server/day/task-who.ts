import type { Store } from '#core/server/store.ts';
import { isTableName } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { typeLabel } from '#day/calendar/shared/activity-types.ts';
import { dueDay } from '#day/calendar/shared/due.ts';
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

/** Whom or what a task is about, the most particular first: a person, a deal, another record, the account, whoever it mentions. */
export function _taskWhoWhere(task: Partial<Activity>, who: TaskWho): TaskLink {
  const { entityType = '', entityId = '', companyId = '' } = task;
  const account = who.coById.get(companyId) ?? '';
  const isPerson = entityType === 'contact' || entityType === 'lead';
  const people: readonly (readonly [id: string | undefined, via: string])[] = [
    [isPerson ? entityId : undefined, 'record'],
    [task.contactId, 'contact'],
    [task.contactIds?.[0], 'contacts'],
    [task.mentions?.find(({ type }) => type === 'contact' || type === 'lead')?.id, 'mention'],
  ];
  const [personId = '', personVia = ''] = people.find(([id]) => id && who.peopleById.get(id)) ?? [];
  const person = who.peopleById.get(personId);
  const dealId = task.opportunityId || task.oppId || (entityType === 'opportunity' ? entityId : '');
  const deal = who.oppsById.get(dealId);

  if (person && personVia !== 'mention') {
    const company = account || firstText(person, 'company') || (who.coById.get(firstText(person, 'companyId')) ?? '');
    const linkedType = isPerson && personId === entityId ? entityType : 'contact';
    return { linkedType, linkedId: personId, linkedName: who.nameOf(person), company, via: personVia };
  }
  if (deal) {
    const company = account || deal.company || (who.coById.get(deal.companyId ?? '') ?? '');
    return { linkedType: 'opportunity', linkedId: deal.id, linkedName: deal.name || company, company, via: 'deal' };
  }
  const note = entityType === 'note' ? who.notesById.get(entityId) : undefined;
  if (note?.entityType && note.entityType !== 'note' && note.entityId)
    return {
      ..._taskWhoWhere({ entityType: note.entityType, entityId: note.entityId, companyId: note.companyId ?? '' }, who),
      via: 'note',
    };
  const ownAccount = isAccount(entityType) && entityId ? entityId : companyId;
  const name = who.coById.get(ownAccount);
  const ofAccount = who.recordName('company', ownAccount) ? 'company' : 'partner';
  if (name) return { linkedType: ofAccount, linkedId: ownAccount, linkedName: name, company: name, via: 'account' };
  if (person) return { linkedType: 'contact', linkedId: personId, linkedName: who.nameOf(person), company: '', via: personVia };
  const linkedName = entityType && entityId && entityType !== 'note' ? who.recordName(entityType, entityId) || task.entityName : '';
  return linkedName ? { linkedType: entityType, linkedId: entityId, linkedName, company: '', via: 'record' } : nowhere;
}

export const detailOf = (task: Partial<Activity> & { body?: string; note?: string }): string =>
  String(task.notes || task.description || task.body || task.details || task.note || '');

/** A task as the lists of the day show it. */
export function _taskRow(task: Activity, who: TaskWho, withDue = false): TaskRow {
  const { via, ...link } = _taskWhoWhere(task, who);
  return {
    id: task.id,
    subject: task.subject || task.title || typeLabel(task.activityType ?? '') || 'Task',
    activityType: task.activityType ?? '',
    detail: detailOf(task),
    who: [...new Set([link.linkedName, link.company])].filter(Boolean).join(' · '),
    ...link,
    linkedVia: via,
    ...(withDue && { dueDate: dueDay(task.dueDate) }),
  };
}
