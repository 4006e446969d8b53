/** Proposes the summary of a showing day that was rated, for those who have not had it. */
import { counted } from '#core/shared/counted.ts';
import type { Job } from '#ai/agents/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { summaryOut, summaryPreview } from '../../shared/showing-day.ts';
import { endOfDay } from '../../shared/stops.ts';
import { nameOfDay, showingDays } from './days.ts';

const kind = 'qvl.day_recap';
const LOOKBACK_DAYS = 3;

export const afterTheEvent: Job = {
  name: 'after_the_event',
  kind,
  async *propose(ctx) {
    const days = await showingDays(ctx, -LOOKBACK_DAYS, 0);
    if (!days || !ctx.app.answers(summaryPreview)) return;
    ctx.looked(days.length, `${counted(days.length, 'showing day')} in the last ${LOOKBACK_DAYS} days`);
    for (const day of days) {
      // Buyers rate as they go; the summary is of all that they saw.
      if (endOfDay(day) > ctx.app.now()) continue;
      const preview = await ctx.attempt(`recap preview ${day.id}`, () =>
        ctx.queue.self(summaryPreview, { recordId: day.id, preview: true }),
      );
      const waiting = preview?.rated ? preview.people.filter(({ fresh }) => fresh) : [];
      const stamp = `after_the_event:${day.id}:${waiting
        .map(({ email }) => email)
        .toSorted()
        .join(',')}`;
      if (!waiting.length || (await ctx.queue.seen(stamp))) continue;
      yield {
        kind,
        stamp,
        entityType: 'showing_day',
        entityId: day.id,
        who: nameOfDay(day),
        title: `Send the summary for ${nameOfDay(day)} to ${counted(waiting.length, 'person', 'people')}`,
        why: [`The day was ${day.date} and the stops have been rated`, `Waiting for it: ${waiting.map(({ name }) => name).join(', ')}`],
        preview: {
          kind: 'text',
          text: 'Each buyer gets their own summary of the day — their ratings, the what-to-offer read on each home — and you get the agent copy. Same mails as the Send buyers’ summary button.',
        },
        action: { type: 'summary_out', dayId: day.id },
      };
    }
  },

  actionType: 'summary_out',
  async execute(action, _, { self }) {
    const { sent, note } = await self(summaryOut, { recordId: firstText(action, 'dayId') });
    return { ok: true, note: note || `${counted(sent, 'summary', 'summaries')} sent`, count: Math.max(1, sent) };
  },
};
