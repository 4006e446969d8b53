import type { App } from '#core/server/app.ts';
import { isTableName, newId, tableName } from '#core/shared/records.ts';
import { capital } from '#core/shared/capital.ts';
import type { Pack } from '../shared/pack.ts';

export interface Seeded {
  /** By type, the records that were made. */
  counts: { [type: string]: number };
  links: number;
}

/**
 * Writes the pack's worked example. A record is known by its name, so a second time makes none anew, but the links between
 * them are made again where they are missing.
 */
export async function seedExample(app: App, { id: vertical, sample = {}, sampleLinks = [] }: Pack): Promise<Seeded> {
  const { store } = app;
  const byName = new Map<string, Map<string, string>>();
  const counts: Seeded['counts'] = {};
  for (const [type, rows] of Object.entries(sample)) {
    if (!isTableName(type)) continue;
    store.ensureTable(tableName(type));
    const stored = await store.findLiteSoon(tableName(type), ['name']);
    const known = new Map(stored.flatMap(({ id, name }) => (name ? [[String(name), id] as const] : [])));
    byName.set(type, known);
    counts[type] = 0;
    for (const row of rows) {
      if (known.has(row.name)) continue;
      const id = newId(`${capital(type)}-`);
      await store.put(tableName(type), { ...row, id, vertical });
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
    }
  }
  const made = Object.entries(counts).filter(([, count]) => count);
  app.log(`[vertical] seeded ${made.map(([type, count]) => `${count} ${type}`).join(', ')}; ${links} links`);
  return { counts, links };
}
