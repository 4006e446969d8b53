/** The published Vozi Zevirs as one list, from which closed ones can be cleared. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal, refuse } from '#core/server/reply.ts';
import { text } from '#book/records/shared/first-text.ts';
import { buyers } from '#packs/homes/server/door.ts';
import { clearZevirs, zevirDays, type ZevirRow } from '../../shared/showing-day.ts';
import { closeDay } from './publish.ts';

const table = 'showing_day';
const fields = ['name', 'date', 'zevirToken', 'zevirClosedAt', 'zevirClearedAt', 'zevirPreviewUrl'] as const;
const most = 200;

async function rows(app: App): Promise<ZevirRow[]> {
  const published = (await app.store.findLiteSoon(table, fields)).filter(({ zevirToken }) => zevirToken);
  const latest = published.toSorted((a, b) => text(b.date).localeCompare(text(a.date))).slice(0, most);
  return latest.map((day) => ({
    ...(Object.fromEntries(fields.map((field) => [field, text(day[field])])) as Omit<ZevirRow, 'id' | 'people'>),
    id: day.id,
    people: app
      .use(buyers)
      ._bzBuyers(day.id)
      .map(({ name }) => name)
      .join(', '),
  }));
}

async function clear(app: App, id: string, restore: boolean): Promise<void> {
  const day = app.store.get(table, id);
  if (!day) throw new Refusal('That showing day is gone.');
  // A page that nobody sees in the list any more must take no answers.
  if (!restore && day.zevirToken && !day.zevirClosedAt) await closeDay(app, day);
  await app.store.patch(table, id, { zevirClearedAt: restore ? undefined : new Date(app.now()).toISOString() });
}

export const answerZevirs: Answered[] = [
  answer(zevirDays, {}, async (_, app) => ({ ok: true, days: await rows(app) })),
  answer(
    clearZevirs,
    { id: z.string().optional(), ids: z.array(z.string()).optional(), restore: z.boolean().optional() },
    async ({ id, ids = id ? [id] : [], restore = false }, app) => {
      if (!ids.length) return refuse(400, 'Say which day.');
      const done: string[] = [];
      const failed: { id: string; error: string }[] = [];
      for (const one of ids) {
        try {
          await clear(app, one, restore);
          done.push(one);
        } catch (error) {
          if (!(error instanceof Refusal)) throw error;
          failed.push({ id: one, error: error.message });
        }
      }
      return { ok: true, done, failed };
    },
  ),
];
