/** How screens read and steer the queue. These routes only write rows; sending stays with the worker. */
import { mkdir, rename } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { z } from 'zod';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { insideFolder } from '#core/server/inside-folder.ts';
import { listOf, listReply } from '#core/server/list-reply.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { clockTrouble } from '#core/server/true-time.ts';
import { asHtml } from '#mail/mailbox/shared/signature.ts';
import { scheduleEmail } from '../shared/enrolment.ts';
import { enrolStagger, gapFrom } from '../shared/plan.ts';
import {
  bulkActions,
  bulkScheduled,
  editScheduled,
  previewScheduled,
  queueCounts,
  scheduledEmails,
  sendScheduled,
  typeOf,
} from '../shared/queue-routes.ts';
import type { BulkAction, ItemResult, QueueQuery } from '../shared/queue-routes.ts';
import { activeStatuses, hasStatus, type QueueStatus, type ScheduledEmail } from '../shared/scheduled-email.ts';
import { queueWorker, sendQueue } from './door.ts';
import { keepDistance } from './keep-distance.ts';
import { pendingRows } from './pending.ts';
import { isBarred, personOf, whyNoMail } from './person.ts';
import { resuming } from './resume.ts';
import { pastWeekend } from './weekends.ts';
import { isTooLate } from './worker/late.ts';
import { leaveWhenDone } from './worker/file-sent.ts';
import { composeLetter, workingFolder } from './worker/letter.ts';

const iso = (ms: number): string => new Date(ms).toISOString();
const putOff = ({ dueAt = '' }: ScheduledEmail, to = dueAt): Partial<ScheduledEmail> =>
  to === dueAt ? {} : { putOff: to > dueAt || undefined };
const goneWords = 'This email is not in the queue any more.';

/** The rows that an index finds for a query; not all of them match it. */
async function candidates({ store }: App, { id, status, contactId, accountId }: QueueQuery): Promise<ScheduledEmail[]> {
  if (id) return [store.get('scheduled_email', id) ?? []].flat();
  if (!accountId) return store.find('scheduled_email', { ...(contactId && { contactId }), ...(status && { status }) });
  const people = await store.findAny('contact', { companyId: [accountId], partnerId: [accountId] });
  return store.findAny('scheduled_email', { contactId: [...people.map((person) => person.id), ...store.getLinked(accountId)] });
}

async function matching(app: App, query: QueueQuery): Promise<ScheduledEmail[]> {
  const { status, type, day } = query;
  const found = await candidates(app, query);
  const rows: ScheduledEmail[] = [];
  await eachInSteps(found, (row) => {
    if ((!status || row.status === status) && (!type || typeOf(row) === type) && (!day || localDay(new Date(row.dueAt ?? '')) === day))
      rows.push(row);
  });
  return sortInSteps(rows, ({ dueAt: a = '' }, { dueAt: b = '' }) => Number(a > b) - Number(a < b));
}

/** Whether a row only became a draft file, and can be sent for real. */
export function eligible(row: ScheduledEmail, send: { status?: string } | null): { ok: true } | { ok: false; why: string } {
  if (row.status === 'pending') return { ok: false, why: 'already pending' };
  if (row.status !== 'sent' || !row.emlPath) return { ok: false, why: 'not a .eml draft' };
  return send?.status?.toLowerCase() === 'sent' ? { ok: false, why: 'already sent for real' } : { ok: true };
}

/** The send record and the file stay, as the record of the first attempt. */
async function supersede(app: App, { sendId = '', emlPath = '' }: ScheduledEmail): Promise<void> {
  const { store } = app;
  const send = await store.patch('email_send', sendId, { status: 'superseded' });
  if (send?.trackId) await store.remove('email_track', send.trackId);
  const [file, folder] = [await insideFolder(workingFolder(app), emlPath), join(workingFolder(app), 'out', 'superseded')];
  if (!file) return;
  await mkdir(folder, { recursive: true });
  await rename(file, join(folder, basename(file)));
  await store.patch('email_send', sendId, { emlPath: `out/superseded/${basename(file)}` });
}

/** The actions of one request, which share the pace of what they send. */
function actionsOf(app: App, addDays: number, ids: readonly string[]): Record<BulkAction, (row: ScheduledEmail) => Promise<ItemResult>> {
  const queue = app.use(sendQueue);
  const gap = gapFrom(enrolStagger);
  const run = { sends: 0, nextMs: app.now() };
  const resumed = resuming(app);

  function nextInRun(): string {
    const at = run.nextMs;
    run.nextMs += gap(run.sends++);
    return iso(at);
  }
  async function change(row: ScheduledEmail, from: readonly QueueStatus[], fields: () => Partial<ScheduledEmail>): Promise<ItemResult> {
    if (!hasStatus(row, from))
      return { ok: false, error: `This email is ${row.status === 'processing' ? 'being sent' : row.status}, not ${from.join(' or ')}.` };
    const changes = fields();
    await queue.change(row.id, from, changes);
    return { ok: true, ...(changes.dueAt && { newDueAt: changes.dueAt }) };
  }
  /** What waits behind a row that goes later than it was to keeps its distance. */
  async function putOffTo(row: ScheduledEmail, changed: Promise<ItemResult>): Promise<ItemResult> {
    const result = await changed;
    if (result.newDueAt) await keepDistance(app, row, Date.parse(result.newDueAt), ids);
    return result;
  }

  return {
    'send-now': (row) => change(row, ['pending'], () => ({ dueAt: nextInRun() })),
    async cancel(row) {
      const result = await change(row, ['pending', 'paused', 'handed'], () => ({ status: 'cancelled', cancelledAt: iso(app.now()) }));
      await leaveWhenDone(app, row);
      return result;
    },
    async reschedule(row) {
      const dueAt = iso(pastWeekend(app, row, inDays(addDays, Date.parse(row.dueAt ?? '') || app.now())));
      if (isTooLate(app, row, Date.parse(dueAt))) return { ok: false, error: 'This email would come too late for its event.' };
      return putOffTo(
        row,
        change(row, activeStatuses, () => ({ dueAt, ...putOff(row, dueAt) })),
      );
    },
    async resume(row) {
      const fields = hasStatus(row, ['paused']) ? await resumed(row) : {};
      return change(row, ['paused'], () => fields);
    },
    async requeue(row) {
      const check = eligible(row, app.store.get('email_send', row.sendId ?? ''));
      if (!check.ok) return { ok: false, error: check.why };
      const unsent = { sendId: undefined, emlPath: undefined, sentAt: undefined, processedAt: undefined };
      const [result] = await Promise.all([
        putOffTo(
          row,
          change(row, ['sent'], () => ({ status: 'pending', dueAt: nextInRun(), ...unsent })),
        ),
        supersede(app, row),
      ]);
      return result;
    },
  };
}

async function actOn(app: App, ids: readonly string[], action: BulkAction, addDays = 0): Promise<ItemResult[]> {
  const act = actionsOf(app, addDays, ids)[action];
  const results: ItemResult[] = [];
  for (const id of ids) {
    await pause();
    const row = app.store.get('scheduled_email', id);
    results.push(row ? await act(row) : { ok: false, error: goneWords });
  }
  if (action === 'send-now' || action === 'requeue') app.after('mail that is to go now', 0, app.use(queueWorker).processScheduledEmails);
  return results;
}

async function preview(app: App, row: ScheduledEmail): Promise<{ ok: true; to: string; subject: string; html: string } | Reply> {
  const [send, contact] = [app.store.get('email_send', row.sendId ?? ''), personOf(app.store, row.contactId ?? '')];
  if (send) return { ok: true, to: String(send.to ?? ''), subject: send.subject ?? '', html: send.html || asHtml(send.body ?? '') };
  if (!contact) return refuse(404, 'That contact is not on file any more.');
  const to = displayName('contact', contact);
  if (row.channel === 'text') return { ok: true, to, subject: 'Text message', html: asHtml(row.textBody ?? '') };
  if (row.channel === 'linkedin') {
    const note = app.store.get('activity', row.taskId ?? '')?.notes ?? 'The AI writes it when the step comes due, as a task for you.';
    return { ok: true, to, subject: row.liKind === 'message' ? 'LinkedIn message' : 'LinkedIn connect request', html: asHtml(note) };
  }
  const { subject, html } = await composeLetter(app, row, contact);
  return { ok: true, to: contact.email || to, subject, html };
}

const text = z.string().optional();
const id = z.string().min(1);
const dueAt = z
  .string()
  .refine((written) => !Number.isNaN(Date.parse(written)), 'This is no date.')
  .transform((written) => iso(Date.parse(written)));
const query = { id: text, status: text, contactId: text, accountId: text, type: z.enum(['followup', 'sequence']).optional(), day: text };

export const queueRoutes: Answered[] = [
  answer(scheduledEmails, query, async (sent, app, asked) => {
    const { store } = app;
    // Whose mail an account's is hangs on links too.
    const version = sent.accountId
      ? `all.${store.version()}`
      : (['scheduled_email', 'contact', 'lead'] as const).map((table) => store.tableVersion(table)).join('.');
    const unchanged = listReply(asked, 'scheduled', version, () => []);
    if (unchanged.status === 304) return unchanged;
    const rows = await matching(app, sent);
    const names = new Map<string, string>();
    await eachInSteps(
      rows,
      ({ contactId = '' }) => names.has(contactId) || names.set(contactId, displayName('contact', personOf(store, contactId) ?? {})),
    );
    const leads = [...names.keys()].filter((id) => !store.get('contact', id) && store.get('lead', id));
    return listReply(asked, 'scheduled', version, () => listOf(rows), { names: Object.fromEntries(names), leads });
  }),

  answer(queueCounts, {}, async (_, app) => {
    const pending = await app.use(pendingRows)();
    const midnight = (hours: number): number => new Date(app.now()).setHours(hours, 0, 0, 0);
    const [from, until] = [midnight(0), midnight(24)];
    const today = { followup: 0, sequence: 0 };
    for (const { dueMs, type } of pending) if (dueMs >= from && dueMs < until) today[type] += 1;
    let paused = 0;
    await eachInSteps(await app.store.findLiteSoon('scheduled_email', ['status']), ({ status }) => {
      if (status === 'paused') paused += 1;
    });
    return { ok: true, pending: pending.length, today, paused, waitsFor: clockTrouble(app) };
  }),

  answer(previewScheduled, { id }, (sent, app) => {
    const row = app.store.get('scheduled_email', sent.id);
    return row ? preview(app, row) : refuse(404, goneWords);
  }),

  answer(
    scheduleEmail,
    { contactId: id, dueAt, followupId: text, inlineSubject: text, inlineBody: text, followupName: text },
    async (sent, app) => {
      const { store, use } = app;
      const [template, contact] = [store.get('followup', sent.followupId ?? ''), personOf(store, sent.contactId)];
      if (!contact) return refuse(404, 'That contact is not on file any more.');
      if (await isBarred(app, contact)) return refuse(409, `${displayName('contact', contact)} must not be written to.`);
      const noMail = await whyNoMail(app, contact.email ?? '');
      if (noMail) return refuse(409, `${displayName('contact', contact)}: ${noMail}.`);
      if (sent.followupId && !template) return refuse(404, 'That template is not on file any more.');
      if (!template && !sent.inlineBody?.trim()) return refuse(400, 'A follow-up needs a template or a text.');
      await use(sendQueue).add({ ...sent, followupName: sent.followupName || template?.name });
      return { ok: true };
    },
  ),

  answer(
    bulkScheduled,
    { ids: z.array(z.string()), action: z.enum(bulkActions), addDays: z.number().int().min(-3650).max(3650).optional() },
    async ({ ids, action, addDays }, app) => {
      if (action === 'reschedule' && !addDays) return refuse(400, 'Invalid number of days');
      const results = await actOn(app, ids, action, addDays);
      const succeeded = results.filter(({ ok }) => ok).length;
      return { ok: true, total: ids.length, succeeded, failed: ids.length - succeeded, results };
    },
  ),

  answer(sendScheduled, { id }, async (sent, app) => {
    const [{ error } = {}] = await actOn(app, [sent.id], 'send-now');
    return error ? refuse(409, error) : { ok: true };
  }),

  answer(
    editScheduled,
    { id, dueAt: dueAt.optional(), subjectOverride: text, inlineSubject: text, inlineBody: text },
    async (sent, app) => {
      const { store, use } = app;
      const row = store.get('scheduled_email', sent.id);
      if (!row) return refuse(404, goneWords);
      const { id: _, ...given } = sent;
      const edit = { ...given, ...putOff(row, given.dueAt), ...(given.inlineSubject !== undefined && { subjectOverride: '' }) };
      const changed = await use(sendQueue).change(row.id, activeStatuses, edit);
      if (!changed) return refuse(409, 'This email has left the queue, so it can’t be changed any more.');
      if (sent.dueAt) await keepDistance(app, row, Date.parse(sent.dueAt));
      return { ok: true };
    },
  ),
];
