import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { draftReply, replyTriage, type ReplyWaiting } from '#day/briefs/shared/reply-triage.ts';
import { DAY, HOUR } from '../../shared/days.ts';
import type { Mail } from '../../shared/mail-book.ts';
import type { Job, JobContext } from '../door.ts';
import { filedAs } from '../job-context.ts';
import { mailAt } from '../overtaken.ts';

const kind = 'qvl.reply_draft';
const MAX_PER_RUN = 10;
/** The user gets so long to answer by themselves. */
const MIN_AGE_MS = 3 * HOUR;
const MAX_AGE_DAYS = 14;

export const meetingStamp = (mailId: string): string => `meeting_ask:${mailId}`;

/** The newest unanswered mail of each person on file, on the work side. */
export async function unanswered({ app, queue, now, mail }: JobContext): Promise<(ReplyWaiting & { mail: Mail })[]> {
  const { items } = await queue.self(replyTriage, { mode: 'work' });
  const wanted = items.filter(({ entId, category }) => entId && category !== 'ooo' && category !== 'unsubscribe');
  const book = wanted.length ? await mail() : undefined;
  return [...Map.groupBy(wanted, ({ from }) => from).values()].flatMap(([newest]) => {
    const one = newest && mailAt(app, newest.id);
    return one && now - one.at <= MAX_AGE_DAYS * DAY && !book?.answered(one) ? { ...newest, mail: one } : [];
  });
}

function waited(ms: number): string {
  return ms < 2 * DAY ? counted(Math.floor(ms / HOUR), 'hour') : counted(Math.floor(ms / DAY), 'day');
}

export const replyDrafts: Job = {
  name: 'reply_drafts',
  kind,
  forAccounts: true,
  async *propose(ctx) {
    const { app, queue, now } = ctx;
    const due = (await unanswered(ctx)).filter(({ mail }) => now - mail.at >= MIN_AGE_MS);
    ctx.looked(due.length, counted(due.length, 'unanswered email'));
    let tried = 0;
    for (const { id, type, entId, name, subject, snippet, date, asks, mail } of due) {
      const stamp = `reply:${id}`;
      if ((await queue.seen(stamp)) || (await queue.seen(meetingStamp(id))) || (await ctx.waits(kind, entId))) continue;
      if (++tried > MAX_PER_RUN) return;
      ctx.spend();
      const drafted = await ctx.attempt(`reply to ${id}`, () => queue.self(draftReply, { action: 'draft', id }));
      const draft = drafted && app.store.get('email_send', drafted.draftId);
      if (!draft) continue;
      const why = [
        `They wrote on ${nearDay(date)} and had waited ${waited(now - mail.at)} when this was drafted`,
        `“${snippet}”`,
        ...(asks ?? []).map((ask) => `They ask: ${ask}`),
      ];
      const title = `Reply to ${name}: ${subject || '(no subject)'}`;
      yield { kind, stamp, entityType: type, entityId: entId, who: name, title, why, payload: { mailId: id }, ...filedAs(draft.id, draft) };
    }
  },
};
