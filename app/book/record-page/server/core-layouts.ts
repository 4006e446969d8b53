import type { App } from '#core/server/app.ts';
import { customTypes } from '#book/records/server/door.ts';
import type { ColumnConfig } from '#book/records/shared/columns.ts';
import { CORE_LAYOUTS, SUPERSEDED } from '../shared/core-layouts-data.ts';
import type { LayoutEntry } from '../shared/layout.ts';
import type { Applied, CoreLayouts } from './door.ts';
import { keepCopy, readRow, writeRow } from './layout-rows.ts';

const mark = '1125';
const always = new Set(['company', 'contact', 'opportunity', 'marketing_event']);

/** Whether a saved layout is still the shipped one: nobody touched a card of it, and cards that came since are off. */
export function stillShipped(cur: unknown, old: unknown): boolean {
  if (!Array.isArray(cur) || !Array.isArray(old) || !old.length) return false;
  const byType = new Map((cur as LayoutEntry[]).toReversed().map((entry) => [entry.type, entry]));
  const shipped = old as LayoutEntry[];
  const known = new Set(shipped.map(({ type }) => type));
  const isSame = (entry: LayoutEntry): boolean => JSON.stringify(byType.get(entry.type)) === JSON.stringify(entry);
  return shipped.every(isSame) && (cur as LayoutEntry[]).every(({ type, enabled }) => known.has(type) || enabled === false);
}

interface PackLayouts {
  pageLayouts?: { [type: string]: unknown };
  columns?: { [type: string]: unknown };
}

function overlayPack<Pack>(pack: Pack): Pack {
  const { pageLayouts, columns } = (pack ?? {}) as PackLayouts;
  for (const [type, layout] of Object.entries(CORE_LAYOUTS.pageLayouts)) {
    if (!pageLayouts || !Object.hasOwn(pageLayouts, type)) continue;
    pageLayouts[type] = structuredClone(layout);
    if (columns && CORE_LAYOUTS.columns[type]) columns[type] = structuredClone(CORE_LAYOUTS.columns[type]);
  }
  return pack;
}

export function makeCoreLayouts(app: App): CoreLayouts {
  const { store, log } = app;
  const haveType = (type: string): boolean => always.has(type) || app.use(customTypes).all().has(type);

  async function applyPage(type: string, layout: LayoutEntry[], done: Applied): Promise<void> {
    const row = readRow(store, type);
    const isOld = row && SUPERSEDED[type]?.some((old) => stillShipped(row.layout, old));
    if (row && !isOld) return;
    if (row) await keepCopy(app, `layout-${type}-pre-core-${mark}`, row.layout);
    await writeRow(app, type, '', { layout: structuredClone(layout), core: mark });
    (row ? done.replaced : done.layouts).push(type);
  }

  async function applyColumns(type: string, config: Omit<ColumnConfig, 'id'>, done: Applied): Promise<void> {
    const id = `column-config:${type}`;
    if (!haveType(type) || store.get('entity_def', id)) return;
    await store.put('entity_def', { id, ...structuredClone(config) }, { actor: 'system' });
    done.columns.push(type);
  }

  return {
    haveType,
    overlayPack,
    async apply() {
      const done: Applied = { layouts: [], replaced: [], columns: [], skipped: [] };
      for (const [type, layout] of Object.entries(CORE_LAYOUTS.pageLayouts)) {
        if (haveType(type)) await applyPage(type, layout, done);
        else done.skipped.push(type);
      }
      for (const [type, config] of Object.entries(CORE_LAYOUTS.columns)) await applyColumns(type, config, done);
      const said = [
        done.layouts.length && `page layout for ${done.layouts.join(', ')}`,
        done.replaced.length && `replaced the earlier shipped page for ${done.replaced.join(', ')}`,
        done.columns.length && `columns for ${done.columns.join(', ')}`,
      ].filter(Boolean);
      if (said.length) log(`[core-layouts] ${mark}: ${said.join('; ')}`);
      return done;
    },
  };
}
