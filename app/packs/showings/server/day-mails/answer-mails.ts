import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import { forDays, listings } from '#packs/homes/server/door.ts';
import { isOnMarket } from '#packs/homes/shared/listing.ts';
import { turns } from '#zones/hub/server/door.ts';
import { dayFeedback } from '../../shared/day-feedback.ts';
import { feedbackOut, summaryOut } from '../../shared/showing-day.ts';
import { showingFeedback } from '../door.ts';
import { pullQuietly } from '../ratings/answers.ts';
import { feedbackOfBuyer, feedbackOfDay } from '../ratings/day-view.ts';
import { _sdAgentGroups, _sdAgentFeedbackMail } from './agents.ts';
import { readDay, type RatedDay } from './rated-day.ts';
import { sendAll } from './send.ts';
import { readersOf, readExtras, _sdBuyerSummaryMail, type DayWords } from './summaries.ts';

const id = z.string().optional();
const asked = { recordId: z.string(), preview: z.boolean().optional() };

/** Whoever tried the page out before the day has seen no home yet. */
async function dayThatCame(app: App, recordId: string): Promise<RatedDay> {
  const rated = await readDay(app, recordId);
  if ((rated.day.date?.slice(0, 10) ?? '') > localDay(new Date(app.now()))) throw new Refusal('This day is still to come.');
  return rated;
}

/** A home that was called off or sold before anybody said a word of it is none that the buyers saw. */
function seenOn(app: App, { day, stops }: RatedDay): RatedDay {
  const isOffered = (listingId = ''): boolean => isOnMarket(app.use(listings)._bzFindListing(listingId) ?? {});
  const seen = stops.filter(
    ({ stop, said }) => said.length || (day.confirm?.[stop.id]?.status !== 'declined' && isOffered(stop.listingId)),
  );
  return { day, stops: seen };
}

async function wordsOf(app: App, rated: RatedDay, from: string): Promise<DayWords> {
  const said = rated.stops.flatMap((stop) => stop.said.filter(({ role }) => role !== 'agent'));
  const { summary } = await app.use(showingFeedback)._bzDaySummary(rated.day.id, said, { bake: true });
  return { from, recap: summary, extras: await readExtras(app, rated) };
}

export const answerDayMails: Answered[] = [
  answer(dayFeedback, { recordId: id, contactId: id }, async ({ recordId = '', contactId }, app) => {
    // Whoever looks sees soon what was said a moment ago: the card is drawn anew with each answer that is filed.
    void pullQuietly(app);
    return { ok: true, ...(contactId ? await feedbackOfBuyer(app, contactId) : await feedbackOfDay(app, recordId)) };
  }),
  answer(feedbackOut, asked, ({ recordId, preview }, app) =>
    app.use(turns)(`mails of ${recordId}`, async () => {
      const rated = await dayThatCame(app, recordId);
      const { name } = await app.use(forDays).agentCard();
      const mails = (await _sdAgentGroups(app, rated)).map((group) => ({ group, mail: _sdAgentFeedbackMail(group, rated, name) }));
      const isFresh = (mail: { key: string; stamp: string }): boolean => rated.day.feedbackSent?.[mail.key] !== mail.stamp;
      if (preview) {
        const agents = mails.map(({ group, mail }) => ({
          name: group.name,
          email: group.email,
          homes: group.stops.map(({ label }) => label),
          fresh: isFresh(mail),
        }));
        return { ok: true, sent: 0, agents };
      }
      const fresh = mails.map(({ mail }) => mail).filter(isFresh);
      const note = mails.length ? 'Every agent has had what was said so far.' : 'No home of another agent was rated on this day.';
      return { ok: true, ...(await sendAll(app, recordId, 'feedbackSent', fresh)), ...(!fresh.length && { note }) };
    }),
  ),
  answer(summaryOut, asked, ({ recordId, preview }, app) =>
    app.use(turns)(`mails of ${recordId}`, async () => {
      const rated = seenOn(app, await dayThatCame(app, recordId));
      const { name: from } = await app.use(forDays).agentCard();
      const isRated = rated.stops.some(({ said }) => said.length);
      const words = preview || !isRated ? { from } : await wordsOf(app, rated, from);
      const mails = readersOf(app, recordId).map((reader) => ({ reader, mail: _sdBuyerSummaryMail(app, rated, words, reader) }));
      const isFresh = (mail: { key: string; stamp: string }): boolean => rated.day.summarySent?.[mail.key] !== mail.stamp;
      if (preview) {
        const people = mails.map(({ reader: { name, email, zone }, mail }) => ({ name, email, zone: zone !== '', fresh: isFresh(mail) }));
        return { ok: true, sent: 0, rated: isRated, people };
      }
      if (!isRated) return { ok: true, sent: 0, failed: [], note: 'Nobody has rated a home of this day yet.' };
      const fresh = mails.map(({ mail }) => mail).filter(isFresh);
      const done = await sendAll(app, recordId, 'summarySent', fresh);
      const { to, subject, text, html } = _sdBuyerSummaryMail(app, rated, words);
      if (done.sent && to) {
        // Nobody counts what the user opens of their own.
        const copy = { purpose: 'service' as const, to: [to], subject, text, html, track: false };
        const answered = await app.use(sending)._sendEmailDirect(app.loadConfig(), copy);
        if (!answered.ok) app.log(`[showing-day] the agent's copy did not go out: ${answered.error}`);
      }
      return {
        ok: true,
        ...done,
        ...(!fresh.length && { note: mails.length ? 'Everybody has had the latest summary.' : 'Nobody on this day has an address.' }),
      };
    }),
  ),
];
