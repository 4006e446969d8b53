/** From an event to the actions of the rules that match it. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName, newId, type AnyRecord } from '#core/shared/records.ts';
import { isLost, isWon, stageName } from '#book/deals/shared/stages.ts';
import { afterReview, fieldsRenamed, rows } from '#book/records/server/door.ts';
import { DERIVED, fieldsOf } from '#book/records/shared/columns.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _autoCondPass, _autoDomainOk, conditionsIn } from '../shared/conditions.ts';
import { actionsOf, asksFirst, missingIn, type Action, type ActionResult, type Details, type Rule, type Run } from '../shared/rule.ts';
import { triggerMatches } from '../shared/triggers.ts';
import type { Firing, RuleAction, Subject } from './door.ts';
import { _autoLogRun, bySystem, countRun, nowOf, orLog, ruleById, rulesFor, wasStopped, whoIs } from './rule-book.ts';

/** What an action writes may fire rules in turn; the third generation ends such a chain. */
const deepest = 3;
/** The generation of the writes that the running action makes. A changed record, unlike a new one, carries no mark of it. */
const generation = new AsyncLocalStorage<number>();

export function depthOf(rec: object): number {
  return Math.max(Number((rec as AnyRecord)['_autoDepth']) || 0, generation.getStore() ?? 0);
}

export function ruleActionsOf(app: App): ReadonlyMap<string, RuleAction> {
  return new Map(app.gather('ruleActions').flatMap((actions) => Object.entries(actions)));
}

/** The record as it is now: null when it is gone, nothing when that can't be told. */
function reread({ store }: App, { type, rec }: Subject): AnyRecord | null | undefined {
  try {
    return rec.id && isTableName(type) ? store.get(type, rec.id) : undefined;
  } catch {
    return undefined;
  }
}

async function runOne(action: Action, firing: Firing): Promise<ActionResult> {
  const { type } = action;
  const carryOut = ruleActionsOf(firing.app).get(type);
  const fault = carryOut ? missingIn(action) : `nothing here can ${type.replaceAll('_', ' ')}`;
  if (!carryOut || fault) return { type, ok: false, note: fault };
  try {
    const did = await carryOut(action, firing);
    return typeof did === 'string' ? { type, ok: true, note: did } : { type, ok: true, note: did.idle, isIdle: true };
  } catch (failure) {
    return { type, ok: false, note: reasonOf(failure) };
  }
}

export async function _autoRunActions(
  app: App,
  rule: Rule,
  subject: Subject,
  event: string,
  details: Details = {},
): Promise<ActionResult[]> {
  const results: ActionResult[] = [];
  const wasStored = Boolean(reread(app, subject));
  for (const action of actionsOf(rule)) {
    const stored = reread(app, subject);
    if (wasStored && stored === null) return [...results, { type: action.type, ok: false, note: 'the record was deleted meanwhile' }];
    const firing: Firing = { app, rule, event, details, type: subject.type, rec: stored ?? { ...subject.rec } };
    results.push(await generation.run(depthOf(subject.rec) + 1, runOne, action, firing));
  }
  return results;
}

/** What fails before anything is sent, so that trying again does nothing twice. Other routes and the AI hand it on as text. */
const notSent = /\bNo connection to |\b(ENOTFOUND|EAI_AGAIN|ENETUNREACH|ENETDOWN)\b/;
export const isUnsent = ({ ok, note }: ActionResult): boolean => !ok && notSent.test(note);
export const unsentOf = (actions: readonly Action[], results: readonly ActionResult[]): Action[] =>
  actions.filter((_, at) => results[at] && isUnsent(results[at]));

/** Runs the actions and logs what came of them. Those that could not leave this computer are kept for when it has a connection. */
export async function runAndLog(
  app: App,
  rule: Rule,
  subject: Subject,
  event: string,
  details: Details = {},
  mode: Run['mode'] = 'auto',
): Promise<ActionResult[]> {
  const results = await _autoRunActions(app, rule, subject, event, details);
  await _autoLogRun(app, rule, subject, event, results, mode);
  const actions = unsentOf(actionsOf(rule), results);
  // A scheduled rule comes by again.
  if (actions.length && event !== 'schedule') {
    const about = { ruleId: rule.id, event, entityType: subject.type, entityId: subject.rec.id, details };
    const row = {
      id: newId('unsent_'),
      ...about,
      actions,
      rule,
      depth: depthOf(subject.rec),
      at: nowOf(app),
      isApproved: mode === 'approved',
    };
    await orLog(app, 'what waits for a connection was not kept', () => app.store.put('automation_unsent', row, bySystem));
  }
  return results;
}

/** Who did what set off a rule, where that isn't its record. */
const actorOf = (details: Details = {}): string => firstText(details, 'contactId', 'email');

export async function _engQueueForApproval(app: App, rule: Rule, subject: Subject, event: string, details: Details = {}): Promise<void> {
  const about = { entityType: subject.type, entityId: subject.rec.id, who: whoIs(subject) };
  // Five clicks of one person are one question.
  const asked = await app.store.find('automation_pending', { status: 'pending', ruleId: rule.id, entityId: subject.rec.id, event });
  if (asked.some((row) => actorOf(row.details) === actorOf(details))) return;
  const row = { id: newId('pend_', 8), ruleId: rule.id, ruleName: rule.name ?? '', event, ...about, details, at: nowOf(app) };
  await orLog(app, 'an approval was not filed', () => app.store.put('automation_pending', { ...row, status: 'pending' }, bySystem));
}

/** Whether a rule that was edited since it fired is still meant for the record. */
export async function isStillFor(app: App, now: Rule, before: Rule, subject: Subject): Promise<boolean> {
  if (now.trigger?.type !== before.trigger?.type) return false;
  return isDeepStrictEqual(now.conditions, before.conditions) || (await gatesOf(app, now, subject.type))(subject);
}

/** By rule, the firing that is last in its line: a thousand new records are enriched one after another, and hold up no other rule. */
export const lines: Service<Map<string, Promise<unknown>>> = service('the firings under way');

export async function _autoExecute(app: App, rule: Rule, subject: Subject, event: string, details: Details = {}): Promise<void> {
  if (asksFirst(rule)) return _engQueueForApproval(app, rule, subject, event, details);
  const wasStored = Boolean(reread(app, subject));
  async function fire(): Promise<void> {
    if (wasStored && reread(app, subject) === null) return;
    if (wasStopped(app, rule)) return;
    // Who stands in line has what the rule says by now.
    const now = ruleById(app, rule.id) ?? rule;
    if (!(await isStillFor(app, now, rule, subject))) return;
    if (asksFirst(now)) return _engQueueForApproval(app, now, subject, event, details);
    await runAndLog(app, now, subject, event, details);
    // A scheduled rule counts its passes.
    if (event !== 'schedule') await countRun(app, rule);
  }
  const firing = Promise.resolve(app.use(lines).get(rule.id)).then(() => orLog(app, `“${rule.name}” failed`, fire));
  app.use(lines).set(rule.id, firing);
  await firing;
}

/** Tells whether a record of this type passes a rule's gates. What lists count for a record, such as its contacts, it doesn't hold itself. */
export async function gatesOf(app: App, { conditions, companyDomainOnly }: Rule, type: string): Promise<(subject: Subject) => boolean> {
  const named = new Set(conditionsIn(conditions).map(({ field }) => comparable(field)));
  const counted = (fieldsOf(DERIVED, type) ?? []).filter((field) => named.has(comparable(field)));
  const read = counted.length && isTableName(type) ? await app.use(rows).read(type, counted) : [];
  const counts = new Map(read.map((row) => [row.id, row]));
  return (subject) => {
    if (companyDomainOnly && !_autoDomainOk(subject)) return false;
    return _autoCondPass({ ...subject.rec, ...counts.get(subject.rec.id) }, conditions);
  };
}

/** What belongs to a shop or clinic of the user's own life sets off nothing. A company that was just made tells by its mark alone. */
function isOfLife({ use }: App, { type, rec }: Subject): boolean {
  if (type === 'company') return firstText(rec, 'space') === 'life';
  const companyId = firstText(rec, 'companyId');
  return companyId !== '' && use(wall)._sideOf(companyId) === 'life';
}

export async function _autoEvalEvent(app: App, event: string, subject: Subject, meta: Details = {}): Promise<void> {
  if (!subject?.rec || depthOf(subject.rec) >= deepest) return;
  const { previous: _, ...details } = meta;
  for (const rule of (await orLog(app, 'the rules could not be read', () => app.use(rulesFor)(event))) ?? [])
    await orLog(app, `“${rule.name}” failed`, async () => {
      if (!rule.trigger || !triggerMatches(rule.trigger, subject, meta) || isOfLife(app, subject)) return;
      if ((await gatesOf(app, rule, subject.type))(subject)) await _autoExecute(app, rule, subject, event, details);
    });
}

/** An imported record, and one that came from another system or install, is not a new one; nor who registers again only here, where a backup was put back. */
function isNew({ record, actor, reason }: Write, restoredAt: number): boolean {
  const fired = record['_autoCFired'];
  const cameBefore = Date.parse(firstText(record, 'registeredAt')) < restoredAt;
  const isImported = actor === 'import' || reason === 'import';
  return !isImported && !record.syncedFromInstall && !cameBefore && !(Array.isArray(fired) && fired.includes('*'));
}

function eventsOf(write: Write, restoredAt: number): string[] {
  const { action, table, record, previous, actor, reason } = write;
  // What a colleague did raises the rules of the install where they did it.
  if (action === 'delete' || reason === fieldsRenamed || actor === 'sync' || actor === 'privacy' || table.startsWith('automation'))
    return [];
  if (!previous) return isNew(write, restoredAt) ? ['record.created'] : [];
  if (table !== 'opportunity' || stageName({ stage: record['stage'] }) === stageName({ stage: previous['stage'] }))
    return ['field.changed'];
  const deal = { stage: String(record['stage'] ?? '') };
  return ['field.changed', 'opp.stage', ...(isLost(deal) ? ['opp.lost'] : isWon(deal) ? ['opp.won'] : [])];
}

/** Raises the events that a write is, whichever way it came. */
export function raiseFor(written: Write, app: App): Promise<unknown> | undefined {
  const write = afterReview(written);
  if (!write) return undefined;
  const awaited = eventsOf(write, app.store.restoredAt).filter((event) => app.use(rulesFor)(event).length);
  if (!awaited.length) return undefined;
  const subject = { type: write.table, rec: write.record };
  return Promise.all(awaited.map((event) => _autoEvalEvent(app, event, subject, { previous: write.previous })));
}
