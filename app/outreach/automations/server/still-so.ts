import type { App } from '#core/server/app.ts';
import { isTableName } from '#core/shared/records.ts';
import type { Approval } from '#ai/agents/shared/proposal.ts';
import { isLost, isWon, OPP_STAGES, stageName } from '#book/deals/shared/stages.ts';
import { _rowVal } from '#book/records/shared/cell-value.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { wasSettled } from '#mail/mailbox/shared/message.ts';
import { displayText } from '../shared/conditions.ts';
import { refsOf } from '../shared/pending-stale.ts';
import { actionsOf, type Trigger } from '../shared/rule.ts';
import { engagementTriggers, recordTypeOf } from '../shared/triggers.ts';
import { hasLateTask, isLetGo, quietDaysOf, silenceOf, touchBook } from './clock.ts';
import type { Subject } from './door.ts';
import { gatesOf } from './engine.ts';
import { ruleById } from './rule-book.ts';

export type StillSo = (row: Approval) => Promise<boolean>;

/** A deal that went on from the stage still came through it; one that was moved back, or lost, did not get there. */
function isStillAt(stage: string, deal: { stage: string }): boolean {
  const [now, wanted] = [OPP_STAGES.indexOf(deal.stage), OPP_STAGES.indexOf(stage)];
  return comparable(deal.stage) === comparable(stage) || (!isLost(deal) && !(now >= 0 && now < wanted));
}

/**
 * Tells whether what a rule asked about is still so when the user comes to it. A deal dragged by mistake, somebody who has answered
 * meanwhile, and whom a corrected rule leaves out are no question any more. What it compares with is read once.
 */
export function stillSo(app: App): StillSo {
  const gates = new Map<string, ReturnType<typeof gatesOf>>();
  let touches: Promise<ReadonlyMap<string, number>> | undefined;

  async function isStill(trigger: Trigger, { type, rec }: Subject, askedAt: number): Promise<boolean> {
    const deal = { stage: stageName({ stage: _rowVal(rec, 'stage') }) };
    switch (trigger.type) {
      case 'opp.stage':
        return !trigger.stage || isStillAt(trigger.stage, deal);
      case 'opp.won':
        return isWon(deal);
      case 'opp.lost':
        return isLost(deal);
      case 'field.changed':
        return !trigger.to || comparable(displayText(_rowVal(rec, trigger.field ?? ''))) === comparable(trigger.to);
      case 'inactive': {
        const { since, days } = silenceOf(app, await (touches ??= app.use(touchBook)()), type, rec);
        return !isLetGo(type, rec) && since <= askedAt && days >= quietDaysOf(trigger);
      }
      case 'task.overdue':
        return hasLateTask(app, rec.id, trigger.days || 1);
      default:
        return true;
    }
  }

  return async (row) => {
    const [refs, rule] = [refsOf({ ...row, status: 'pending' }), ruleById(app, row.ruleId ?? '')];
    const rec = refs?.kind === 'record' && isTableName(refs.type) ? app.store.get(refs.type, refs.id) : null;
    if (refs?.kind !== 'record' || !rec || !rule?.trigger) return true;
    // Whoever was answered since needs no drafted answer.
    const reply = app.store.get('email', firstText(row.details ?? {}, 'replyId'));
    if (reply && wasSettled(reply) && actionsOf(rule).every(({ type }) => type === 'draft')) return false;
    const subject = { type: refs.type, rec };
    // What a rule asked before it was turned into another one stands as it was asked.
    const { type } = rule.trigger;
    if (type !== row.event || recordTypeOf(rule) !== refs.type || engagementTriggers.includes(type)) return true;
    const passes = gates.get(rule.id) ?? gatesOf(app, rule, refs.type);
    gates.set(rule.id, passes);
    return (await passes)(subject) && isStill(rule.trigger, subject, Date.parse(row.at ?? ''));
  };
}
