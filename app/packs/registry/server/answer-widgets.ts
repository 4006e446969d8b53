import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { recordPages } from '#book/record-page/server/door.ts';
import type { ShippedPage } from '#book/record-page/shared/shipped-layouts.ts';
import {
  getWidgetDef,
  listWidgets,
  saveWidgetConfig,
  toggleWidget,
  WIDGET_CATEGORIES,
  widgetList,
  type Widget,
  type WidgetDefinition,
} from '../shared/widgets.ts';

/** Where a widget shows that is a card of companies' pages: on a page of its own, unless the user has it elsewhere. */
const pageOf = ({ id, name, position }: WidgetDefinition): ShippedPage | undefined =>
  position === 'company-card' ? { id: `pg_${id}`, label: name, cards: { [id]: [1, 1, 8, 6] } } : undefined;

async function change({ store, use }: App, id: string, own: Partial<Pick<Widget, 'enabled' | 'config'>>): Promise<{ ok: true } | Reply> {
  const widget = getWidgetDef(id);
  if (!widget) return refuse(404, 'There is no such widget.');
  if (own.enabled && widget.status === 'coming-soon') return refuse(400, `${widget.name} is still to come.`);
  await store.put('widget', { ...store.get('widget', id), ...own, id });
  const page = own.enabled === undefined ? undefined : pageOf(widget);
  if (page) await use(recordPages)[own.enabled ? 'addPage' : 'dropPage']('company', page);
  return { ok: true };
}

export const answerWidgets: Answered[] = [
  answer(widgetList, {}, (_, { store }) => ({
    ok: true,
    widgets: listWidgets().map((widget) => {
      const { enabled = false, config = {} } = store.get('widget', widget.id) ?? {};
      return { ...widget, enabled, config };
    }),
    categories: WIDGET_CATEGORIES,
  })),
  answer(toggleWidget, { id: z.string(), enabled: z.boolean() }, ({ id, enabled }, app) => change(app, id, { enabled })),
  answer(saveWidgetConfig, { id: z.string(), config: z.record(z.string(), z.unknown()) }, ({ id, config }, app) =>
    change(app, id, { config }),
  ),
];
