import type { App } from '#core/server/app.ts';
import { _lmEnsurePages, type LayoutEntry, type LayoutScope } from '../shared/layout.ts';
import type { RecordPages } from './door.ts';
import { laneLayout } from './lane-layout.ts';
import { readRow, writeRow } from './layout-rows.ts';

const scopes: readonly LayoutScope[] = ['', 'room', 'life'];

export function makeRecordPages(app: App): RecordPages {
  return {
    /** The record's own fields lead; the cards have no cell yet, so the page packs them as they come. */
    async startWith(type, cards) {
      if (readRow(app.store, type)) return;
      const chosen = [...new Set(cards)].filter((card) => card !== 'entity_details');
      const layout = [
        { type: 'entity_details', enabled: true, w: 12, h: 3 },
        ...chosen.map((card) => ({ type: card, enabled: true, w: 6, h: 3 })),
      ];
      await writeRow(app, type, '', { layout });
    },
    async arrange(type, layout) {
      if (!readRow(app.store, type)) await writeRow(app, type, '', { layout: structuredClone([...layout]) });
    },
    async addPage(type, { cards, ...page }) {
      const layout = structuredClone(readRow(app.store, type)?.layout ?? laneLayout(type, []));
      const pages = _lmEnsurePages(layout);
      const isThere = pages.some(({ id }) => id === page.id) || layout.some((entry) => entry.enabled && Object.hasOwn(cards, entry.type));
      if (isThere) return;
      pages.push(page);
      const added = Object.entries(cards).map(([card, [x, y, w, h]]): LayoutEntry => ({
        type: card,
        enabled: true,
        page: page.id,
        x,
        y,
        w,
        h,
      }));
      const others = layout.filter((entry) => !Object.hasOwn(cards, entry.type));
      await writeRow(app, type, '', { layout: [...others, ...added] });
    },
    async dropPage(type, { id, cards }) {
      const layout = structuredClone(readRow(app.store, type)?.layout ?? []);
      const pages = _lmEnsurePages(layout);
      const at = pages.findIndex((page) => page.id === id);
      const isOn = ({ page, enabled }: LayoutEntry): boolean => page === id && enabled === true;
      if (at < 0 || layout.some((entry) => isOn(entry) && !Object.hasOwn(cards, entry.type))) return;
      pages.splice(at, 1);
      await writeRow(app, type, '', { layout: layout.filter(({ page }) => page !== id) });
    },
    async change(type, edit) {
      for (const scope of scopes) {
        const layout = readRow(app.store, type, scope)?.layout;
        const edited = layout?.map(edit);
        if (edited && JSON.stringify(edited) !== JSON.stringify(layout)) await writeRow(app, type, scope, { layout: edited });
      }
    },
    async forget(type) {
      for (const scope of scopes) {
        const row = readRow(app.store, type, scope);
        if (row) await app.store.remove('entity_def', row.id);
      }
    },
  };
}
