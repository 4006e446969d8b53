import type { App } from '#core/server/app.ts';
import { isTableName, newId, tableName } from '#core/shared/records.ts';
import { capital } from '#core/shared/capital.ts';
import { customTypes } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { isRefType } from '#book/records/shared/ref-routes.ts';
import type { Pack } from '../shared/pack.ts';

export interface Seeded {
  /** By type, the records that were made. */
  counts: { [type: string]: number };
  links: number;
}

const dayMs = 86_400_000;

/** `today+6` as the day that it is now. */
function dated(row: object, now: number): object {
  const day = (value: unknown): unknown => {
    const [, days] = /^today([+-]\d+)$/.exec(String(value)) ?? [];
    return days ? localDay(new Date(now + Number(days) * dayMs)) : value;
  };
  return Object.fromEntries(Object.entries(row).map(([field, value]) => [field, day(value)]));
}

/**
 * Writes the pack's worked example, without the types that the user left out. A record is known by its name, so a second
 * time makes none anew, but the links between them are made again where they are missing.
 */
export async function _vertSeed(app: App, { id: vertical, types = [], sample = {}, sampleLinks = [] }: Pack): Promise<Seeded> {
  const { store } = app;
  const registry = app.use(customTypes).all();
  const leftOut = new Set(types.map(({ type }) => type).filter((type) => !registry.has(type)));
  const byName = new Map<string, Map<string, string>>();
  const counts: Seeded['counts'] = {};
  for (const [type, rows] of Object.entries(sample)) {
    if (!isTableName(type)) continue;
    store.ensureTable(tableName(type));
    const stored = await store.findLiteSoon(tableName(type), ['name']);
    const known = new Map(stored.flatMap(({ id, name }) => (name ? [[String(name), id] as const] : [])));
    byName.set(type, known);
    counts[type] = 0;
    if (leftOut.has(type)) continue;
    for (const row of rows) {
      if (known.has(row.name)) continue;
      const id = newId(`${capital(type)}-`);
      // Made up, so it sets off no rule, and colleagues match no buyer of theirs with it.
      await store.put(tableName(type), { ...dated(row, app.now()), id, vertical, teamSyncOff: true }, { actor: 'import' });
      known.set(row.name, id);
      counts[type] += 1;
    }
  }
  let links = 0;
  for (const [type, link] of sampleLinks) {
    const [field = '', target = field] = link.split(/:(.*)/s);
    for (const row of sample[type] ?? []) {
      const [from, to] = [byName.get(type)?.get(row.name), byName.get(target)?.get(String(row[field]))];
      if (!from || !to) continue;
      await store.link(from, to);
      links += 1;
      const isRef = isRefType(app.use(customTypes).all().get(type)?.fieldTypes?.[field]);
      if (isRef && !store.get(tableName(type), from)?.[`${field}Ref`])
        await store.patch(tableName(type), from, { [`${field}Ref`]: `${target}:${to}` });
    }
  }
  for (const finish of app.gather('finishExample')) await finish(vertical, app);
  const made = Object.entries(counts).filter(([, count]) => count);
  app.log(`[vertical] seeded ${made.map(([type, count]) => `${count} ${type}`).join(', ')}; ${links} links`);
  return { counts, links };
}
