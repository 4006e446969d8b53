import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { askSelf } from '#core/server/own-route.ts';
import type { Lite } from '#core/server/store.ts';
import type { RecordType } from '#core/shared/records.ts';
import { fmtAmount } from '#book/deals/shared/money.ts';
import { notByUser } from '#book/notes/shared/note.ts';
import { startOfLast } from '#book/records/shared/calendar-day.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { metricValues } from '#day/home/server/door.ts';
import type { Metric } from '#day/home/shared/cards.ts';
import { tasksDue } from '#day/start/shared/tasks-due.ts';
import { autoDrafts } from '#mail/composer/shared/routes.ts';
import { sendAnalytics } from '#insight/reports/shared/analysis.ts';
import { callsMade } from '#team/dashboard/server/door.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { slotStats, type SlotStat } from '../shared/slots.ts';

type Counted = (app: App) => Promise<number | string>;

const metric =
  (name: Metric, period: 'all' | 'today' | 'week' = 'all'): Counted =>
  async (app) =>
    (await app.use(metricValues)(name, period)).value ?? 0;

/** What the user made in the last seven days, on any of their computers, and passes. */
function ofThisWeek(type: RecordType, fields: readonly string[] = [], passes = (_row: Lite): boolean => true): Counted {
  return async (app) => {
    const { store, now } = app;
    const isOwn = ownOnes(app);
    const start = new Date(startOfLast(7, now())).toISOString();
    let count = 0;
    await eachInSteps(await store.findLiteSoon(type, ['createdAt', 'syncedFromInstall', ...fields]), (row) => {
      if (String(row['createdAt'] ?? '') >= start && isOwn({ syncedFromInstall: row['syncedFromInstall'] }) && passes(row)) count += 1;
    });
    return count;
  };
}

/** As the analysis of sent mail has it. */
async function replyRate(app: App): Promise<string> {
  const { n, replyRate: rate } = (await askSelf(app, sendAnalytics, {})).totals;
  // A rate without its sample says little.
  return n ? `${Math.round(100 * rate)}% of ${n}` : '0';
}

const underReview = ['_pendingConfirm'] as const;
const figures: Readonly<Record<SlotStat, Counted>> = {
  companies_total: metric('companies_count'),
  companies_new_week: metric('companies_count', 'week'),
  contacts_total: metric('contacts_count'),
  contacts_new_week: metric('contacts_count', 'week'),
  leads_total: async ({ store }) => (await store.findLiteSoon('lead', underReview)).filter((lead) => !isUnderReview(lead)).length,
  leads_new_week: ofThisWeek('lead', underReview, (lead) => !isUnderReview(lead)),
  opps_open: metric('opportunities_open'),
  pipeline_value: async (app) => fmtAmount(await metric('opportunities_value')(app)),
  emails_sent_today: metric('emails_sent', 'today'),
  emails_sent_week: metric('emails_sent', 'week'),
  scheduled_pending: metric('scheduled_pending'),
  reply_rate: replyRate,
  drafts_ready: async (app) => (await askSelf(app, autoDrafts, {})).drafts.length,
  sequences_people: metric('sequence_enrolled'),
  tasks_due: async (app) => (await askSelf(app, tasksDue, {})).rows.length,
  notes_week: ofThisWeek('note', notByUser, (note) => !notByUser.some((mark) => note[mark])),
  calls_week: (app) => app.use(callsMade)(startOfLast(7, app.now())),
};

export function isStat(name: string): name is SlotStat {
  return Object.hasOwn(slotStats, name);
}

export function statValue(app: App, name: SlotStat): Promise<number | string> {
  return figures[name](app);
}
