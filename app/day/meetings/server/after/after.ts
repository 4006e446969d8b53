/** Turns what was agreed in a meeting into tasks, a deal update and a thank-you. Sends nothing. */
import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { deals } from '#book/deals/server/door.ts';
import { updateDeal, type DealFields } from '#book/deals/shared/deal-routes.ts';
import { isOpen, OPP_STAGES } from '#book/deals/shared/stages.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { instantOf, localDay } from '#book/records/shared/calendar-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { wall } from '#mail/filing/server/door.ts';
import { daysOf } from '#day/calendar/shared/activity-days.ts';
import { createActivity } from '#day/calendar/shared/activity-routes.ts';
import type { AfterView, Apply, DealUpdated, HeldMeeting, Plan, SavedRead, TaskMade } from '../../shared/after.ts';
import { accountOf, gone } from '../log/log.ts';
import { ownMeetingsBetween } from '../log/meetings-between.ts';
import { aiPlan } from './ai-plan.ts';
import { gather, notedOn, type Context } from './context.ts';
import { fallbackPlan } from './fallback.ts';
import { dealFields, dealValue } from './plan.ts';
import { emailHtml, pricingLines } from './thanks.ts';

const week = 7 * 86_400_000;
const most = { tasks: 12, subject: 200, deals: 6, listed: 30 };

/** When it was held; an entry for a whole day is that day, and no moment of it. */
const heldAt = (meeting: Activity): string => (meeting.allDay ? daysOf(meeting).dateKey : (meeting.meetingStart ?? ''));

/** The AI's plan, its gaps filled from the transcript's own. */
function filled(plan: Plan, own: Plan): Plan {
  const either = <Item>(given: Item[], other: Item[]): Item[] => (given.length ? given : other);
  return {
    ...plan,
    ourSteps: either(plan.ourSteps, own.ourSteps),
    theirSteps: either(plan.theirSteps, own.theirSteps),
    plan: either(plan.plan, own.plan),
    pricing: plan.pricing.mentioned ? plan.pricing : own.pricing,
    email: { ...plan.email, subject: plan.email.subject || own.email.subject },
  };
}

function viewOf(context: Context, saved: SavedRead | undefined): AfterView {
  const { meeting, company, to, others, opps, opp, pricingDocs, isMixed } = context;
  const { id, subject = '', status = '', outcome = '', transcriptId, afterAt = '' } = meeting;
  const prices = pricingLines(opp);
  const offered = opps.slice(0, most.deals);
  const { plan = null, via = '', aiError = '', at = '' } = saved ?? {};
  return {
    ok: true,
    meeting: { id, subject, when: heldAt(meeting), status, outcome, recorded: Boolean(transcriptId), followedUp: afterAt },
    company,
    to,
    others,
    opps: offered.map((deal) => ({
      id: deal.id,
      name: displayName('opportunity', deal),
      stage: deal.stage ?? '',
      amount: deal.amount ?? '',
      closeDate: deal.closeDate ?? '',
      nextStep: deal.nextStep ?? '',
    })),
    pricingDocs,
    pricingLines: prices,
    noted: notedOn(context).map(({ text }) => text),
    stages: OPP_STAGES,
    plan: plan && { ...plan, pricing: { ...plan.pricing, send: plan.pricing.send && !isMixed } },
    via,
    aiError,
    at,
    email: plan && {
      subject: plan.email.subject,
      html: emailHtml(plan),
      htmlPricing: emailHtml(plan, prices),
      priced: Object.fromEntries(offered.filter(isOpen).map((deal) => [deal.id, emailHtml(plan, pricingLines(deal))])),
    },
  };
}

export interface AfterMeeting {
  read(activityId: string): Promise<AfterView>;
  /** `oppId` names the deal whose price goes into the mail. */
  current(activityId: string, oppId?: string): Promise<AfterView>;
  /** The meetings held in the last week, the newest first. */
  list(): Promise<HeldMeeting[]>;
  apply(wanted: Apply): Promise<{ tasks: TaskMade[]; opp: DealUpdated | null }>;
}

export function makeAfterMeeting(app: App): AfterMeeting {
  const { store, log, now } = app;
  const quoted = ({ subject = '' }: Activity): string => `"${subject.slice(0, 70)}"`;
  function failed(what: string, error: unknown): string {
    log(`[after-meeting] ${what}: ${reasonOf(error)}`);
    return reasonOf(error);
  }

  function taskFrom(meeting: Activity, { subject, due = '', assignee }: NonNullable<Apply['tasks']>[number]): Partial<Activity> {
    const held = instantOf(heldAt(meeting)) || now();
    const heldOn = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric' }).format(held);
    const tomorrow = new Date(now());
    tomorrow.setDate(tomorrow.getDate() + 1);
    const [companyId, { entityType, entityId }] = [accountOf(meeting), meeting];
    return {
      activityType: 'task',
      subject,
      status: 'open',
      dueDate: /^\d{4}-\d{2}-\d{2}$/.test(due) ? due : localDay(tomorrow),
      ...(companyId && { companyId }),
      ...(meeting.contactId && { contactId: meeting.contactId }),
      ...(meeting.opportunityId && { opportunityId: meeting.opportunityId }),
      // One with a lead, or about a deal, has them there too.
      ...(entityType && entityId && { entityType, entityId }),
      ...(assignee && { assignee }),
      notes: `From the meeting “${(meeting.subject ?? '').slice(0, 120)}” on ${heldOn}.`,
      source: 'after_meeting',
      sourceMeetingId: meeting.id,
    };
  }
  async function makeTasks(meeting: Activity, wanted: NonNullable<Apply['tasks']>): Promise<TaskMade[]> {
    const made: TaskMade[] = [];
    for (const task of wanted.slice(0, most.tasks)) {
      const subject = task.subject.trim().slice(0, most.subject);
      if (!subject) continue;
      try {
        const { activity } = await askSelf(app, createActivity, { action: 'create', activity: taskFrom(meeting, { ...task, subject }) });
        made.push({ subject, ok: true, id: activity.id });
      } catch (error) {
        made.push({ subject, ok: false, error: failed(`task "${subject}"`, error) });
      }
    }
    return made;
  }

  async function changeDeal(wanted: Apply['opp']): Promise<DealUpdated | null> {
    const values = dealFields.flatMap((field) => {
      const value = dealValue(field, wanted?.updates[field]);
      return value === undefined ? [] : [[field, value] as const];
    });
    if (!wanted?.oppId || !values.length) return null;
    try {
      const updates = Object.fromEntries(values) as DealFields;
      const saved = await askSelf(app, updateDeal, { action: 'update', oppId: wanted.oppId, updates });
      if (saved.closedWon) await app.use(deals).ownNamed(saved.opp);
      return { ok: true, fields: values.map(([field]) => field) };
    } catch (error) {
      return { ok: false, error: failed('deal update', error) };
    }
  }

  return {
    async read(activityId) {
      const context = await gather(app, activityId);
      let [plan, aiError]: [Plan | null, string] = [null, ''];
      try {
        plan = await aiPlan(app, context);
      } catch (error) {
        aiError = reasonOf(error);
        log(`[after-meeting] AI read of ${quoted(context.meeting)}: ${aiError}, using the transcript’s own read`);
      }
      const own = fallbackPlan(context);
      const saved: SavedRead = {
        plan: plan ? filled(plan, own) : own,
        via: plan ? 'ai' : 'transcript',
        aiError,
        at: new Date(now()).toISOString(),
        recorded: Boolean(context.transcript || context.txNote),
      };
      const meeting = (await store.patch('activity', activityId, { afterPlan: saved })) ?? context.meeting;
      const { ourSteps, pricing } = saved.plan;
      const priced = pricing.mentioned ? 'came up' : 'did not come up';
      log(`[after-meeting] ${quoted(meeting)} read by ${saved.via}: ${ourSteps.length} step(s) for us, pricing ${priced}`);
      return viewOf({ ...context, meeting }, saved);
    },
    async current(activityId, oppId) {
      const known = await gather(app, activityId);
      const context = { ...known, opp: known.opps.find(({ id }) => id === oppId) ?? known.opp };
      const { afterPlan } = context.meeting;
      // What was read before the transcript came, or before the user wrote a note, knows nothing of it.
      const isUnheard = afterPlan && !afterPlan.recorded && (context.transcript ?? context.txNote) !== null;
      const isOutdated = isUnheard || context.notes.some(({ createdAt = '' }) => createdAt > (afterPlan?.at ?? ''));
      return viewOf(context, isOutdated ? undefined : afterPlan);
    },
    async list() {
      const isErrand = await app.use(wall).errands();
      return (await ownMeetingsBetween(app, now() - week, now()))
        .filter((meeting) => meeting.status === 'done' && meeting.outcome !== 'not_held' && !isErrand(meeting))
        .toSorted((a, b) => (b.meetingStart ?? '').localeCompare(a.meetingStart ?? ''))
        .slice(0, most.listed)
        .map((meeting): HeldMeeting => {
          const companyId = accountOf(meeting);
          const company = companyId ? (store.get('company', companyId) ?? store.get('partner', companyId)) : null;
          return {
            id: meeting.id,
            subject: meeting.subject ?? '',
            when: heldAt(meeting),
            company: company ? displayName('company', company) : '',
            companyId,
            recorded: Boolean(meeting.transcriptId),
            read: Boolean(meeting.afterPlan),
            followedUp: meeting.afterAt ?? '',
          };
        });
    },
    async apply({ activityId, tasks = [], opp, email = false }) {
      const meeting = store.get('activity', activityId);
      if (!meeting) throw new Error(gone);
      const updated = await changeDeal(opp);
      // The meeting, and what follows from it, is found on the deal that it moved.
      const about = updated?.ok && opp && !meeting.opportunityId ? { opportunityId: opp.oppId } : {};
      const made = await makeTasks({ ...meeting, ...about }, tasks);
      const done = { tasks: made.filter(({ ok }) => ok).length, opp: updated?.ok ? updated.fields : [], email };
      await store.patch('activity', activityId, { ...about, afterAt: new Date(now()).toISOString(), afterDone: done });
      const told = [`${done.tasks} task(s)`, done.opp.length && `deal ${done.opp.join(', ')}`, email && 'thank-you drafted'];
      log(`[after-meeting] ${quoted(meeting)}: ${told.filter(Boolean).join(', ')}`);
      return { tasks: made, opp: updated };
    },
  };
}
