/** Tries again what rules could not send while this computer was offline. */
import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { isTableName } from '#core/shared/records.ts';
import { actionsOf, asksFirst, type Action, type Rule, type Unsent } from '../shared/rule.ts';
import { _autoRunActions, _engQueueForApproval, isStillFor, isUnsent, unsentOf } from './engine.ts';
import { _autoLogRun, bySystem, orLog, ruleById } from './rule-book.ts';

/** For so long an action is still worth doing. */
const patienceMs = 7 * 24 * 3_600_000;

/** An action as its rule has it by now; nothing where it was taken out. One that stands in its place but was there before is done already. */
function asEdited(action: Action, before: Rule, now: Rule): Action | undefined {
  const [old, current] = [actionsOf(before), actionsOf(now)];
  const isIn = (list: readonly Action[], one: Action): boolean => list.some((other) => isDeepStrictEqual(other, one));
  if (isIn(current, action)) return action;
  const edited = current[old.findIndex((one) => isDeepStrictEqual(one, action))];
  return edited?.type === action.type && !isIn(old, edited) ? edited : undefined;
}

/** False when there is still no connection. */
async function tryAgain(app: App, waiting: Unsent): Promise<boolean> {
  const { id, ruleId, event, entityType, entityId, details, depth, at, isApproved } = waiting;
  const rule = ruleById(app, ruleId);
  const rec = isTableName(entityType) ? app.store.get(entityType, entityId) : null;
  // It leaves the queue before anything is done: what a crash cuts short is not done twice.
  await app.store.remove('automation_unsent', id, bySystem);
  if (!rule || !rec || !(rule.enabled || isApproved)) return true;
  const subject = { type: entityType, rec: { ...rec, _autoDepth: depth } };
  // What the user said yes to goes as they read it.
  const before = (!isApproved && waiting.rule) || rule;
  if (!(await isStillFor(app, rule, before, subject))) return true;
  const isWhole = waiting.actions.length === actionsOf(before).length;
  if (!isApproved && isWhole && asksFirst(rule)) {
    await _engQueueForApproval(app, rule, subject, event, details);
    return true;
  }
  const edited = (): Action[] => (isWhole ? actionsOf(rule) : waiting.actions.flatMap((action) => asEdited(action, before, rule) ?? []));
  const actions = before === rule ? waiting.actions : edited();
  const results = await _autoRunActions(app, { ...rule, actions }, subject, event, details);
  const done = results.filter((result) => !isUnsent(result));
  if (done.length) await _autoLogRun(app, rule, subject, event, done, isApproved ? 'approved' : 'auto');
  const left = unsentOf(actions, results);
  if (left.length && app.now() - Date.parse(at) < patienceMs)
    await app.store.put('automation_unsent', { ...waiting, rule, actions: left }, bySystem);
  return !left.length;
}

export async function tryUnsent(app: App): Promise<void> {
  if (app.config.isLocked()) return;
  const stuck = new Set<string>();
  for (const { id } of app.store.findLite('automation_unsent', [])) {
    await pause();
    const waiting = app.store.get('automation_unsent', id);
    // One try tells for all that a rule has waiting.
    if (!waiting || stuck.has(waiting.ruleId)) continue;
    if ((await orLog(app, 'an action could not be tried again', () => tryAgain(app, waiting))) === false) stuck.add(waiting.ruleId);
  }
}
