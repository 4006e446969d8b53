import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { listings } from '#packs/homes/server/door.ts';
import { breakKinds, confirmStates, type Break, type ConfirmState } from '../../shared/showing-day.ts';
import { comingDays, confirmStop, createDay, dayBuyers, dayHomes, daySummary, planTimes, type PickedHome } from '../../shared/day-flow.ts';
import { dayRows } from '../../shared/plan.ts';
import { answerAddPlaces } from './add-places.ts';
import { create, plan } from './create.ts';
import { listBuyers, listHomes } from './homes.ts';
import { coming, summarize } from './summary.ts';

const type = 'showing_day';

const ids = z.array(z.string()).optional();
const text = z.string();
const time = z.string().regex(/^\d\d?:\d\d$/, 'That is no time of day.');
const mins = z.number().int().min(1).max(600);
const homes: z.ZodType<PickedHome[]> = z.array(
  z.object({ id: text, type: text, note: text, confirm: z.boolean(), at: time.optional(), mins: mins.optional() }),
);
const breaks: z.ZodType<Break[]> = z.array(
  z.object({ kind: z.enum(breakKinds), label: text.optional(), mins: mins.optional(), after: z.number().int() }),
);
const planShape = { homes, start: time, mins, breaks };

export const answerFlow: Answered[] = [
  answerAddPlaces,
  answer(dayBuyers, { q: text.optional() }, async ({ q = '' }, app) => ({ ok: true, buyers: await listBuyers(app, q) })),
  answer(dayHomes, { q: text.optional(), zoneId: text.optional(), contactIds: ids, ids }, async (wanted, app) => ({
    ok: true,
    homes: await listHomes(app, wanted),
  })),
  answer(planTimes, planShape, (sent, app) => {
    const planned = plan(app, sent);
    if (typeof planned === 'string') return { ok: false, error: planned, stops: [] };
    return { ok: true, ...dayRows(planned.stops, sent.breaks), stops: planned.stops };
  }),
  answer(
    createDay,
    { ...planShape, contactIds: z.array(text).min(1, 'Choose who the day is for.'), date: z.iso.date() },
    async (sent, app) => {
      const proof = await create(app, sent);
      return typeof proof === 'string' ? refuse(400, proof) : { ok: true, ...proof };
    },
  ),
  answer(comingDays, {}, async (_, app) => ({ ok: true, ...(await coming(app)) })),
  answer(daySummary, { id: text }, async ({ id }, app) => {
    const summary = summarize(app, id, (await app.use(listings)._bzMe())?.id);
    return summary ? { ok: true, ...summary } : refuse(404, 'That showing day is gone.');
  }),
  answer(confirmStop, { id: text, stopId: text, status: text }, async (sent, app) => {
    const day = app.store.get(type, sent.id);
    if (!day) return refuse(400, 'That showing day is gone.');
    if (!day.stops?.some(({ id }) => id === sent.stopId)) return refuse(400, 'No such stop.');
    const status =
      sent.status === '' || confirmStates.includes(sent.status as ConfirmState) ? (sent.status as ConfirmState | '') : 'to-ask';
    const { [sent.stopId]: _, ...others } = day.confirm ?? {};
    const confirm = status ? { ...others, [sent.stopId]: { status, at: new Date(app.now()).toISOString() } } : others;
    await app.store.patch(type, sent.id, { confirm });
    return { ok: true, status };
  }),
];
