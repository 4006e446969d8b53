/** The rules that time sets off: sweeps, silence, and tasks that are late. */
import type { App } from '#core/server/app.ts';
import { provide, service, type Provided, type Service } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { Refusal } from '#core/server/reply.ts';
import { everyAddress } from '#core/shared/header-addresses.ts';
import { isTableName, type BaseRecord } from '#core/shared/records.ts';
import type { Approval } from '#ai/agents/shared/proposal.ts';
import { hasOptedOut, isInactive } from '#book/contacts/shared/contact-status.ts';
import { addressFields, addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { wall } from '#mail/filing/server/door.ts';
import { dueOn } from '#day/calendar/shared/activity-days.ts';
import { _mailHappened, directionOf, type AnyMail } from '#mail/mailbox/shared/message.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { mailRuleFields } from '#outreach/sequences/shared/do-not-contact.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';
import type { RanNow } from '../shared/routes.ts';
import { _isFieldSweepRule, asksFirst, isDuplicateSweep, type Rule, type Trigger } from '../shared/rule.ts';
import { periodOf, recordTypeOf, triggerDefaults } from '../shared/triggers.ts';
import { hasNothingToDo } from './actions.ts';
import { duplicateSweeps, type Subject } from './door.ts';
import { _autoExecute, gatesOf } from './engine.ts';
import { actedOnHere, hasWaitingBatch, matching, mostPerRun, sweepFields } from './field-sweep.ts';
import { bySystem, countRun, orLog, ruleById, rulesFor, wasStopped } from './rule-book.ts';

const hour = 3_600_000;
const day = 24 * hour;
const gaps = { hour, day, week: 7 * day };

/** The ids of the scheduled rules that are going over the book right now. */
export const sweeping: Service<Set<string>> = service('the sweeps under way');

/** The records that match a rule and for which it has something left to do. */
export async function* inNeed(app: App, rule: Rule, last?: string): AsyncGenerator<Subject> {
  for await (const subject of matching(app, rule, last))
    if (!(await hasNothingToDo({ app, rule, event: 'schedule', details: {}, ...subject }))) yield subject;
}

/** A rule that neither sets fields nor merges runs its actions for each record, but not for one that waits for approval already. */
async function actOnEach(app: App, rule: Rule, declined: readonly Approval[]): Promise<{ applied: number; proposed: number }> {
  const asked = await app.store.find('automation_pending', { status: 'pending', ruleId: rule.id });
  const waiting = new Set([...asked, ...declined].map(({ entityId }) => entityId));
  const mark = { id: `${rule.id}:last`, ruleId: rule.id };
  let fired = 0;
  // A pass goes on after the record at which the last one stopped, or those behind it would never have their turn.
  for await (const subject of inNeed(app, rule, app.store.get('automation_mark', mark.id)?.stamp)) {
    if (waiting.has(subject.rec.id)) continue;
    if (wasStopped(app, rule)) break;
    await _autoExecute(app, rule, subject, 'schedule');
    if (++fired < mostPerRun(rule)) continue;
    await app.store.put('automation_mark', { ...mark, stamp: subject.rec.id }, bySystem);
    break;
  }
  return asksFirst(rule) ? { applied: 0, proposed: fired } : { applied: fired, proposed: 0 };
}

/** What the user didn't want from a rule. “Not now” asks for another time. */
async function declinedOf({ store }: App, { id: ruleId }: Rule): Promise<Approval[]> {
  const dismissed = await store.find('automation_pending', { status: 'dismissed', ruleId });
  return dismissed.filter(({ dismissReason }) => dismissReason !== 'bad_timing');
}

/**
 * One pass of a scheduled rule. It counts whatever came of it, so a broken rule waits for its next turn. The clock asks
 * nothing again that was declined; who runs a rule by hand sees all.
 */
export async function runScheduled(app: App, rule: Rule, byClock: boolean = false): Promise<RanNow> {
  if (isDuplicateSweep(rule)) return { ok: true, ...(await app.use(duplicateSweeps).run(rule, { dry: false })) };
  const underWay = app.use(sweeping);
  if (underWay.has(rule.id)) throw new Refusal('That automation is running already.');
  underWay.add(rule.id);
  try {
    if (await hasWaitingBatch(app, rule)) throw new Refusal('Its last changes still wait for your approval.');
    const declined = byClock ? await declinedOf(app, rule) : [];
    const pass = _isFieldSweepRule(rule) ? sweepFields(app, rule, declined) : actOnEach(app, rule, declined);
    return { ok: true, ...(await pass.finally(() => countRun(app, rule))) };
  } finally {
    underWay.delete(rule.id);
  }
}

export function isDue({ trigger, enabled, lastRunAt = '' }: Rule, now: number): boolean {
  if (trigger?.type !== 'schedule' || trigger.every === 'once' || enabled === false) return false;
  // A clock that was wrong for an hour may have left a day of next year.
  return Math.abs(now - (Date.parse(lastRunAt) || 0)) >= gaps[periodOf(trigger.every)];
}

export async function _fieldSweepTick(app: App): Promise<void> {
  // Behind the App Lock most actions fail, and a rule would not fire again for the same thing.
  if (app.config.isLocked()) return;
  for (const rule of app.store.getAll('automation')) {
    if (!isDue(rule, app.now()) || isDuplicateSweep(rule)) continue;
    if (!(await hasWaitingBatch(app, rule))) await orLog(app, `“${rule.name}” failed`, () => runScheduled(app, rule, true));
  }
}

/** Something that has lasted since `stamp`: a rule fires once for it, and again only when that changes. */
interface Lapse {
  id: string;
  stamp: string;
  days: number;
  subject(): Subject | null;
}

/** Of those that a rule finds on its first day, some have lasted for years: it takes so many a day. */
export const mostADay = 50;

async function fireOnce(app: App, rule: Rule, lapses: readonly Lapse[]): Promise<void> {
  const passes = await gatesOf(app, rule, recordTypeOf(rule));
  const marks = await app.store.find('automation_mark', { ruleId: rule.id });
  let left = (rule.maxPerRun || mostADay) - marks.filter(({ at = 0 }) => app.now() - at < day).length;
  for (const { id, stamp, days, subject } of lapses) {
    await pause();
    // Whom a rule had not come to when it was switched off has their turn once it is on again.
    if (left <= 0 || wasStopped(app, rule)) return;
    const mark = { id: `${rule.id}:${id}`, ruleId: rule.id, stamp, at: app.now() };
    const last = app.store.get('automation_mark', mark.id);
    const hasFired = last?.stamp === stamp && !(last.againAt && last.againAt <= app.now());
    const about = hasFired ? null : subject();
    if (!about || !passes(about)) continue;
    await app.store.put('automation_mark', mark, bySystem);
    await _autoExecute(app, rule, about, rule.trigger?.type ?? '', { days, mark: mark.id });
    left -= 1;
  }
}

/** By record id and by address, when a mail last went there or came from there, or something was last done with them. */
async function lastTouches({ store }: App): Promise<Map<string, number>> {
  const latest = new Map<string, number>();
  const owners = ['contactId', 'companyId', 'entityId', 'opportunityId'];
  function touch(row: object, whom: readonly string[], ...times: string[]): void {
    const at = Date.parse(firstText(row, ...times));
    for (const key of whom) if (key && at > (latest.get(key) ?? 0)) latest.set(key, at);
  }
  const ofMail = [
    'addr',
    'email',
    'to',
    'status',
    'sentAt',
    'date',
    'dir',
    'direction',
    'kind',
    'subject',
    'mailClass',
    'isBounce',
    'inReplyTo',
  ];
  for (const table of ['email', 'email_send'] as const)
    await eachInSteps(await store.findLiteSoon(table, [...owners, ...ofMail]), (row) => {
      const mail = row as AnyMail;
      const isOurs = directionOf(mail, table) === 'out';
      // Nobody is in touch by a newsletter or an absence note.
      if (!_mailHappened(mail) || !(isOurs || isWritten(mail))) return;
      const addresses = firstText(mail, 'addr', 'email') + (isOurs ? ` ${firstText(mail, 'to')}` : '');
      const whom = owners.map((owner) => firstText(mail, owner)).concat(addresses.toLowerCase().match(everyAddress) ?? []);
      touch(mail, whom, 'sentAt', 'date');
    });
  const fields = [...owners, 'oppId', 'contactIds', 'status', 'completedAt', 'date'];
  await eachInSteps(await store.findLiteSoon('activity', fields), (activity) => {
    // The people whom it tags come as the text of a list.
    const whom = [...owners, 'oppId'].map((owner) => firstText(activity, owner)).concat(firstText(activity, 'contactIds').split('"'));
    if (/^(done|completed|closed)$/.test(firstText(activity, 'status'))) touch(activity, whom, 'completedAt', 'date');
  });
  return latest;
}

/** Kept, for the waiting approvals of rules on silence are looked at again and again. */
export const touchBook: Service<() => Promise<ReadonlyMap<string, number>>> = service('when somebody was last in touch');

export const touchService: Provided = provide(touchBook, (app: App) => {
  const version = (): string => (['email', 'email_send', 'activity'] as const).map((table) => app.store.tableVersion(table)).join(' ');
  return keptBy(app, 'when somebody was last in touch', version, () => lastTouches(app));
});

/** Who writes about a deal writes to its people. */
const peopleOfDeal = ['contactId', 'companyId'];

/** When a record was last in touch; 0 for never. */
function latestOf(touches: ReadonlyMap<string, number>, type: string, row: BaseRecord): number {
  const keys = [row.id, ...(type === 'opportunity' ? peopleOfDeal.map((field) => firstText(row, field)) : addressesHeld(row))];
  return Math.max(...keys.map((key) => touches.get(key) ?? 0), Date.parse(firstText(row, 'lastContactedAt')) || 0);
}

/** Since when nobody was in touch with a record, and for how many days; one that never heard anything counts from its first day. */
export function silenceOf(app: App, touches: ReadonlyMap<string, number>, type: string, row: BaseRecord): { since: number; days: number } {
  const since = latestOf(touches, type, row) || Date.parse(String(row.createdAt));
  return { since, days: Math.floor((app.now() - since) / day) };
}

/** Nobody wins back who asked for no mail, or has left their company. */
export const isLetGo = (type: string, rec: object): boolean => /^(contact|lead)$/.test(type) && (hasOptedOut(rec) || isInactive(rec));

export const quietDaysOf = (trigger: Trigger | undefined): number => trigger?.days || triggerDefaults.quietDays;

/** After a “Not now”, what still lasts is asked again once as many days have passed as the rule waits for. */
export async function askLater(app: App, { ruleId = '', details = {} }: Approval): Promise<void> {
  const [trigger, mark] = [ruleById(app, ruleId)?.trigger, firstText(details, 'mark')];
  const days = trigger?.type === 'inactive' ? quietDaysOf(trigger) : trigger?.days || 1;
  if (mark) await app.store.patch('automation_mark', mark, { againAt: app.now() + days * day }, bySystem);
}

async function silences(app: App, rule: Rule, touches: ReadonlyMap<string, number>): Promise<Lapse[]> {
  const [type, found] = [recordTypeOf(rule), [] as Lapse[]];
  if (!isTableName(type)) return found;
  const about = type === 'opportunity' ? peopleOfDeal : addressFields;
  const own = ['createdAt', 'lastContactedAt', 'syncedFromInstall', 'owner', 'companyId', 'converted', '_pendingConfirm'] as const;
  const fields = [...new Set([...own, ...mailRuleFields, ...about])];
  const isOurs = await actedOnHere(app, type);
  const mine = _ownMailIdentity(app.loadConfig()).emails;
  // A shop or a clinic of the user's own life is nobody to win back.
  const rows = await app.use(wall)._wallFilter(type, await app.store.findLiteSoon(type, fields));
  await eachInSteps(rows, (row) => {
    const { id } = row;
    // The mails of colleagues are on their installs, so silence towards their people can't be told here.
    // A lead that became a contact is met as that, and what an AI proposed is nobody yet.
    if (!isOurs(row) || row.converted || row._pendingConfirm || isLetGo(type, row)) return;
    // Nobody writes to themselves, so the user would be silent for ever.
    if (addressesHeld(row).some((address) => mine.includes(address))) return;
    const { since, days } = silenceOf(app, touches, type, row);
    const subject = (): Subject | null => {
      const rec = app.store.get(type, id);
      return rec && { type, rec };
    };
    if (days >= quietDaysOf(rule.trigger)) found.push({ id, stamp: String(since), days, subject });
  });
  return found;
}

type Task = { [Field in 'activityType' | 'status' | 'dueDate' | 'endDate' | 'source']?: unknown };

/** For how many days a task has been late, if it is one. Not those that rules made: a rule that answers a late task with a task would never end. */
function daysLate({ now }: App, { activityType, status, dueDate, endDate, source }: Task): number {
  const isTask = /task|follow/i.test(String(activityType)) && source !== 'automation' && (status || 'open') === 'open';
  const today = localDay(new Date(now()));
  return isTask ? (Date.parse(today) - Date.parse(dueOn({ dueDate, endDate }, today))) / day || 0 : 0;
}

export async function hasLateTask(app: App, contactId: string, days: number = 1): Promise<boolean> {
  return (await app.store.find('activity', { contactId })).some((task) => daysLate(app, task) >= days);
}

/** Without the errands of the user's own life. */
async function lateTasks(app: App): Promise<Lapse[]> {
  const { store, use } = app;
  const [isErrand, found] = [await use(wall).errands(), [] as Lapse[]];
  const fields = ['activityType', 'status', 'dueDate', 'endDate', 'contactId', 'source'] as const;
  await eachInSteps(await store.findLiteSoon('activity', fields), (task) => {
    const { id, dueDate, contactId } = task;
    const days = daysLate(app, task);
    const subject = (): Subject | null => {
      const rec = store.get('contact', String(contactId));
      return rec && { type: 'contact', rec };
    };
    if (days > 0 && contactId && !isErrand({ contactId })) found.push({ id, stamp: String(dueDate).slice(0, 10), days, subject });
  });
  return found;
}

/** Gives what has lasted long enough for a rule on silence or on late tasks, the latest first. */
export function lapseReader(app: App): (rule: Rule) => Promise<Lapse[]> {
  let tasks: ReturnType<typeof lateTasks> | undefined;
  return async (rule) => {
    const found =
      rule.trigger?.type === 'inactive'
        ? await silences(app, rule, await app.use(touchBook)())
        : (await (tasks ??= lateTasks(app))).filter(({ days }) => days >= (rule.trigger?.days ?? 0));
    return found.toSorted((a, b) => a.days - b.days);
  };
}

export const lapseTriggers: readonly string[] = ['inactive', 'task.overdue'];

export async function watchLapses(app: App): Promise<void> {
  if (app.config.isLocked()) return;
  const lapsesFor = lapseReader(app);
  for (const rule of lapseTriggers.flatMap(app.use(rulesFor))) await fireOnce(app, rule, await lapsesFor(rule));
}
