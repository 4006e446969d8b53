import type { App } from '#core/server/app.ts';
import type { LayoutScope } from '../shared/layout.ts';
import type { RecordPages } from './door.ts';
import { readRow, writeRow } from './layout-rows.ts';

const scopes: readonly LayoutScope[] = ['', 'room', 'life'];

export function makeRecordPages(app: App): RecordPages {
  return {
    /** The record's own fields lead; the cards have no cell yet, so the page packs them as they come. */
    async startWith(type, cards) {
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
    async forget(type) {
      for (const scope of scopes) {
        const row = readRow(app.store, type, scope);
        if (row) await app.store.remove('entity_def', row.id);
      }
    },
  };
}
