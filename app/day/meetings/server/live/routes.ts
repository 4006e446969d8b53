import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import {
  changeRecordPrefs,
  confirmMeeting,
  declineRecording,
  liveMeetings,
  observeMeeting,
  recentMeetings,
  recordPrefs,
  requestAccess,
  rosterSample,
  type RecordPrefs,
} from '../../shared/detected.ts';
import { askForScreen, liveWatch, minutesOf } from './detected.ts';
import { takeSample } from './roster.ts';

const recentMost = 12;
const text = z.string().max(2000);
const gone = (): ReturnType<typeof refuse> => refuse(404, 'This meeting is not known any more.');

async function prefsOf({ store, loadConfig }: App): Promise<RecordPrefs> {
  const noes = await store.find('detected_meeting', { declined: true });
  // A meeting that comes every week is one.
  const declined = new Set(noes.map(({ app, titles }) => `${app}\n${titles[0]}`)).size;
  return { ok: true, offer: loadConfig().meetingRecordOffer !== false, declined };
}

const notice = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('status'),
    screen: text,
    windows: z.number(),
    titled: z.number(),
    live: z.number(),
    sessions: z.array(text),
    ocr: text,
  }),
  z.object({ state: z.literal('open'), app: text, title: text }),
  z.object({ state: z.literal('title'), sessionId: text, title: text }),
  z.object({ state: z.literal('end'), sessionId: text, at: z.iso.datetime() }),
]);
const line = z.object({ t: z.string().optional(), text: z.string().optional(), c: z.number().optional() });

export const liveRoutes: Answered[] = [
  answer(observeMeeting, notice, (sent, app) => app.use(liveWatch).observe(sent)),
  answer(
    rosterSample,
    {
      sessionId: text,
      app: text,
      title: text,
      at: z.iso.datetime(),
      width: z.number(),
      height: z.number(),
      lines: z.array(line).max(400),
    },
    async (sample, app) => {
      const taken = await takeSample(app, sample);
      return taken ? { ok: true, ...taken } : gone();
    },
  ),
  answer(liveMeetings, {}, async (_, { store, loadConfig }) => {
    const live = await store.find('detected_meeting', { state: 'live' });
    const pending = await store.find('detected_meeting', { state: 'pending' });
    return {
      ok: true,
      recordOffer: loadConfig().meetingRecordOffer !== false,
      live: live
        .filter(({ declined, recorded }) => !declined && !recorded)
        .map(({ id, app, title, activityId, companyId, calendarId }) => ({
          id,
          app,
          title,
          activityId,
          companyId,
          onCalendar: Boolean(calendarId),
        })),
      pending: pending.map((meeting) => {
        const { id, app, title, companyId, companyName } = meeting;
        return { id, app, title, companyId, companyName, durationMin: minutesOf(meeting) };
      }),
    };
  }),
  answer(
    declineRecording,
    { sessionId: text, app: text, title: text, scope: z.enum(['meeting', 'always']).optional() },
    async (no, app) => ({ ok: true, offer: await app.use(liveWatch).decline(no) }),
  ),
  answer(confirmMeeting, { sessionId: text, log: z.boolean() }, async ({ sessionId, log }, app) => {
    const done = await app.use(liveWatch).confirm(sessionId, log);
    return done ? { ok: true, ...done } : gone();
  }),
  answer(requestAccess, {}, () => {
    askForScreen();
    return { ok: true };
  }),
  answer(recordPrefs, {}, (_, app) => prefsOf(app)),
  answer(changeRecordPrefs, { offer: z.boolean().optional(), clear: z.boolean().optional() }, async ({ offer, clear }, app) => {
    if (offer !== undefined) await app.saveConfig({ meetingRecordOffer: offer, meetingNoes: 0 });
    const noes = clear ? await app.store.find('detected_meeting', { declined: true }) : [];
    for (const { id } of noes) await app.store.patch('detected_meeting', id, { declined: false }, { actor: 'system' });
    return prefsOf(app);
  }),
  answer(recentMeetings, {}, async (_, app) => {
    const status = app.use(liveWatch).status();
    const all = await app.store.find('detected_meeting');
    const recent = all.toSorted((a, b) => b.startedAt.localeCompare(a.startedAt)).slice(0, recentMost);
    return { ok: true, ...(status && { status }), recent: recent.map((meeting) => ({ ...meeting, durationMin: minutesOf(meeting) })) };
  }),
];
