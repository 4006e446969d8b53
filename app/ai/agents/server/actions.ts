import { isTableName } from '#core/shared/records.ts';
import { counted } from '#core/shared/counted.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { sendDraft } from '#day/briefs/shared/send-draft.ts';
import { createActivity, placeOn, updateActivity } from '#day/calendar/shared/activity-routes.ts';
import { dueDay } from '../shared/days.ts';
import type { Executor } from './door.ts';

const leftBy: { readonly [how: string]: string } = { edited: 'sent from the composer', eml: 'handed to your mail app' };

const sendTheDraft: Executor = async ({ draftId, alreadySent }, { how = '' }, { db, self }) => {
  if (alreadySent) return { ok: true, note: leftBy[how] ?? 'sent' };
  if (!draftId) throw new Error('there is no draft to send');
  // Only the composer sends all that was put into a mail there, such as its files and its follow-ups.
  if (db.get('email_send', draftId)?.kind === 'user_draft')
    return { ok: true, handoff: true, draftId, review: true, note: 'You edited this email: send it from the composer' };
  const answer = await self(sendDraft, { id: draftId });
  if (answer.eml)
    return { ok: true, handoff: true, draftId, note: 'zovira can’t send from your address on its own: send it from the composer' };
  return { ok: true, note: answer.already ? 'it had been sent already' : 'sent' };
};

const createTask: Executor = async (action, _, { app, db, self }) => {
  const [subject = '', day = '', entityType = '', entityId = '', source = ''] = ['subject', 'date', 'entityType', 'entityId', 'source'].map(
    (field) => firstText(action, field),
  );
  if (!subject) throw new Error('the task has no subject');
  const dueDate = dueDay(day, app.now());
  const task = { activityType: 'task', subject, status: 'open', entityType, entityId, source };
  // One that is still open is the same task, with a new day: its deadline moved, or a crash had cut the work short.
  const [open] = await db.find('activity', task);
  if (open && open.dueDate !== dueDate) await self(updateActivity, { action: 'update', activityId: open.id, updates: { dueDate } });
  if (!open) {
    const owner = isTableName(entityType) ? db.get(entityType, entityId) : null;
    await self(createActivity, { action: 'create', activity: { ...task, dueDate, ...(owner && placeOn(entityType, owner)) } });
  }
  return { ok: true, note: `task added: ${subject}` };
};

/** A mail that waits for the composer holds its tasks back: they are made when it has gone, and so never twice. */
export const tasksThenSend: Executor = async (action, _, { run }) => {
  const { draftId, alreadySent = false, tasks = [], tasksDone, entityType, entityId } = action;
  const sent = draftId ? await run({ type: 'send_draft', draftId, alreadySent }) : undefined;
  if (sent?.handoff) return sent;
  const due = tasksDone ? [] : tasks.filter(({ subject }) => subject);
  const source = `qvl:${firstText(action, 'job')}`;
  for (const { subject, date } of due)
    await run({ type: 'create_task', subject: subject.slice(0, 200), date, entityType, entityId, source });
  const notes = [due.length > 0 && `${counted(due.length, 'task')} added`, sent?.note].filter(Boolean);
  return { ok: true, note: notes.join('; ') || 'nothing to do', count: Math.max(1, due.length) };
};

/** The types of action that belong to no job. */
export const genericActions: { readonly [type: string]: Executor } = {
  send_draft: sendTheDraft,
  create_task: createTask,
};
