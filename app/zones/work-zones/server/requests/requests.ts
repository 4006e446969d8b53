// Files what readers suggest and ask for, and settles it once the records tell the answer.
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { firstOf } from '#zones/hub/shared/cut.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { ask, clean, isClosed, MAX, settled, taskFor, type ReaderRequest } from '../../shared/requests/requests.ts';
import { FORM, take } from '../../shared/requests/transcripts.ts';
import { readersOf } from '../../shared/rules.ts';
import { workZones, type Composing, type Filing, type ReaderForm } from '../door.ts';
import { stampedId } from '../record.ts';

const isoNow = (app: App): string => new Date(app.now()).toISOString();

/** The suggestions as the records settle them now. */
export function settleAll(zone: Pick<WorkZone, 'email' | 'partnerId' | 'readers' | 'requests'>, app: App): ReaderRequest[] {
  const { requests = [], email, partnerId } = zone;
  return requests.map((request) => {
    if (request.status !== 'open') return request;
    const members = firstOf(app.store.get('company', request.cid)?.accountTeam, Infinity).flatMap((one) => [
      one.email ?? '',
      one.name ?? '',
    ]);
    const readers = partnerId ? [email, ...readersOf(zone).map((reader) => reader.email)] : [];
    const taskDone = request.taskId ? isClosed(app.store.get('activity', request.taskId)) : false;
    const status = settled(request, { team: [...members, ...readers], taskDone });
    return status ? { ...request, status, settledAt: isoNow(app) } : request;
  });
}

const isSettledBy = (before: readonly ReaderRequest[] = [], after: readonly ReaderRequest[]): boolean =>
  after.some(({ status }, at) => status !== before[at]?.status);

export async function settleRequests(app: App): Promise<void> {
  const zones = app.use(workZones);
  for (const zone of zones.all())
    if (isSettledBy(zone.requests, settleAll(zone, app))) await zones.change(zone, (now) => ({ requests: settleAll(now, app) }));
}

/** Whoever has joined need not be added any more: their task is done, wherever that happened. */
export async function endTasks({ table, record, previous }: Write, { store, now }: App): Promise<void> {
  if (table !== 'work_zone') return;
  const joined = (zone: Partial<WorkZone> = {}): string[] =>
    (zone.requests ?? []).flatMap(({ status, taskId }) => (status === 'done' && taskId ? taskId : []));
  const before = new Set(joined(previous));
  for (const taskId of joined(record)) {
    if (before.has(taskId) || isClosed(store.get('activity', taskId))) continue;
    await store.patch('activity', taskId, { status: 'done', completedAt: new Date(now()).toISOString() }, { actor: 'system' });
  }
}

async function suggest(form: ReaderForm, { zone, zones, app }: Filing): Promise<void> {
  const found = ask(form.title, form.fields, form.by, form.at || isoNow(app));
  if (!found || (found.key && zone.requests?.some(({ key }) => key === found.key))) return;
  const company = app.store.get('company', found.cid);
  const request = {
    ...found,
    id: stampedId('rq-', app.now()),
    account: company ? displayName('company', company).slice(0, 120) : found.account,
  };
  const task = taskFor(request, request.account, zone.partnerId ? (zone.partnerName ?? '') : '');
  if (task) request.taskId = await fileTask(request, { ...task, ...filedOn(found.cid, zone) }, app);
  await zones.change(zone, (now) => ({
    requests: settleAll({ ...now, requests: [...(now.requests ?? []), request] }, app).slice(-MAX),
  }));
}

/** On whose page the task stands: the account's, else that of the partner whose colleague it is. */
function filedOn(cid: string | undefined, { partnerId }: WorkZone): Partial<Activity> {
  if (cid) return { entityType: 'company', entityId: cid, companyId: cid };
  return partnerId ? { entityType: 'partner', entityId: partnerId } : {};
}

/** Empty where the task could not be written, which loses no suggestion. */
async function fileTask({ id, kind, by, at }: ReaderRequest, task: Partial<Activity>, app: App): Promise<string> {
  const taskId = stampedId('act_', app.now());
  const record = {
    id: taskId,
    cardId: `Card-${taskId}`,
    activityType: 'task',
    ...task,
    status: 'open',
    date: at,
    createdAt: at,
    dueDate: _cfDayOf(at),
    source: 'work_zone_request',
    createdBy: by,
    request: { id, kind },
  };
  try {
    await app.store.put('activity', record, { actor: 'zone' });
    return taskId;
  } catch {
    return '';
  }
}

export const requestForms: { readonly [title: string]: (form: ReaderForm, filing: Filing) => unknown } = {
  wz_teammate: suggest,
  wz_deal: suggest,
  wz_deal_remove: ({ fields: { id = '' } }, { zone, zones }) =>
    id &&
    zones.change(zone, ({ requests = [] }) => ({
      requests: requests.filter((one) => !(one.kind === 'deal' && (one.id === id || one.key === id))),
    })),
  async [FORM](form, { zone, zones, app: { store }, fileTask: fileOn }) {
    const { callId = '' } = form.fields;
    // On a page that colleagues feed too, it may be the call of one of them.
    if (!(['transcript', 'note', 'activity'] as const).some((table) => store.get(table, callId))) return;
    const asks = { txAsks: zone.txAsks };
    const task = take(asks, form);
    if (!task) return;
    await zones.change(zone, () => asks);
    await fileOn(task);
  },
};

export function showRequests({ zone, work, now, accounts }: Composing, app: App): void {
  // An account may have been renamed since.
  const names = new Map(accounts.map(({ cid, name }) => [cid, name]));
  const requests = clean(settleAll(zone as WorkZone, app), now);
  if (requests.length) work.requests = requests.map((one) => ({ ...one, account: names.get(one.cid ?? '') ?? one.account }));
}
