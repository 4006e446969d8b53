import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal, refuse, Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { onlyGiven } from '#core/shared/only-filled.ts';
import type { PrepView } from '../../shared/prep-doc.ts';
import * as routes from '../../shared/prep.ts';
import { aheadOf, asTold } from './candidates.ts';
import { build, saved } from './doc/build.ts';
import { pageHtml, view } from './doc/render.ts';
import { _meetingPrep } from './prep.ts';
import { prepareFor } from './prepare.ts';
import { calendarSync } from './sync.ts';

/** How far ahead the meetings are listed. */
const horizonDays = 14;
const noDocument = '<!doctype html><meta charset="utf-8"><p>No prep document for this meeting yet.</p>';
const policy = "default-src 'none'; style-src 'unsafe-inline'";

function page(app: App, meetingId: string, print: boolean): Reply {
  const document = saved(app, meetingId);
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    'content-security-policy': print ? `${policy}; script-src 'unsafe-inline'` : policy,
  };
  return document ? new Reply(200, headers, pageHtml(document, print)) : new Reply(404, headers, noDocument);
}

const missing = (): Reply => refuse(400, 'meetingId is missing');
const text = z.string().max(2000).optional();
const names = z.array(z.string()).optional();

export const prepRoutes: Answered[] = [
  answer(routes.prepCandidates, {}, async (_, app) => {
    const [preps, ahead] = [app.use(_meetingPrep), app.use(aheadOf)];
    const { chosen, library } = preps.prompts();
    return {
      ok: true,
      meetings: (await ahead.ofWork(await ahead.candidates(horizonDays))).map(asTold),
      settings: preps.settings(),
      prompts: chosen.map(({ name }) => name),
      library,
      calendarSyncedAt: app.use(calendarSync).at(),
    };
  }),
  answer(routes.readPrep, { meetingId: text, type: text, id: text }, async ({ meetingId, type = '', id = '' }, app) => {
    const preps = app.use(_meetingPrep);
    return { ok: true, prep: meetingId ? await preps.get(meetingId) : id ? await preps.latestFor(type, id) : null };
  }),
  answer(
    routes.writePrep,
    { meetingId: text, type: text, id: text, name: text, company: text, title: text, when: text, prompts: names },
    async (request, app) => {
      try {
        return { ok: true, prep: await prepareFor(app, request) };
      } catch (error) {
        return { ok: false, error: reasonOf(error) };
      }
    },
  ),
  answer(
    routes.savePrepSettings,
    {
      prompts: names,
      auto: z.boolean().optional(),
      hours: z.number().min(1).max(336).optional(),
      perSweep: z.int().min(1).max(50).optional(),
      perDay: z.int().min(1).max(200).optional(),
    },
    async (sent, app) => {
      const given = onlyGiven(sent);
      await app.saveConfig(({ meetingPrep }) => ({ meetingPrep: { ...meetingPrep, ...given } }));
      return { ok: true, settings: app.use(_meetingPrep).settings() };
    },
  ),
  answer(routes.syncCalendar, {}, async (_, app) => ({ ok: true, calendar: await app.use(calendarSync).run() })),
  answer(routes.readPrepDoc, { meetingId: z.string().default(''), format: text, print: text }, async (sent, app) => {
    if (!sent.meetingId) return missing();
    const meetingId = await app.use(aheadOf).idOf(sent.meetingId);
    return sent.format === 'html' ? page(app, meetingId, sent.print === '1') : { ok: true, doc: view(saved(app, meetingId)) };
  }),
  answer(routes.buildPrepDoc, { meetingId: z.string().default('') }, async (sent, app) => {
    if (!sent.meetingId) return missing();
    try {
      return { ok: true, doc: view(await build(app, await app.use(aheadOf).idOf(sent.meetingId))) as PrepView };
    } catch (error) {
      if (error instanceof Refusal) return refuse(409, error.message);
      app.log(`[prep-doc] POST ${routes.buildPrepDoc.path}: ${reasonOf(error)}`);
      return refuse(500, reasonOf(error) || 'The prep document could not be built.');
    }
  }),
];
