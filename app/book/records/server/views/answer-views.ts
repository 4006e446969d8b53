import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import type { Route } from '#core/shared/route.ts';
import { _cfActive, type ColumnFilters } from '../../shared/column-filter.ts';
import type { Done } from '../../shared/record-routes.ts';
import { saveView, savedViews, type SavedView, type ViewToSave } from '../../shared/saved-view.ts';
import { customTypes } from '../door.ts';

interface Change {
  action: 'save' | 'delete';
  view?: ViewToSave;
  id?: string;
}
const change: Route<Change, Done & { view?: SavedView }> = { method: saveView.method, path: saveView.path };

const view = z.object({
  id: z.string().optional(),
  name: z.string().trim().min(1, 'a view needs a name'),
  entityType: z.string(),
  colFilters: z.record(z.string(), z.unknown()) as z.ZodType<ColumnFilters>,
  sort: z.object({ field: z.string().min(1), dir: z.enum(['asc', 'desc']) }).nullish(),
});

export const answerViews: Answered[] = [
  answer(savedViews, {}, (_, { store }) => ({ ok: true, views: store.getAll('saved_view') })),
  answer(change, { action: z.enum(['save', 'delete']), view: view.optional(), id: z.string().optional() }, async (sent, app) => {
    if (sent.action === 'save') return sent.view ? save(app, sent.view) : refuse(400, 'No view was sent.');
    if (!sent.id || !app.store.get('saved_view', sent.id)) return refuse(404, 'This view was not found: it may have been deleted already.');
    await app.store.remove('saved_view', sent.id);
    return { ok: true };
  }),
];

async function save(
  { store, use }: App,
  { id: own, name, entityType, colFilters, sort = null }: ViewToSave,
): Promise<(Done & { view: SavedView }) | Reply> {
  if (!use(customTypes)._svTypeKnown(entityType)) return refuse(400, `There is no grid of “${entityType}” that a view could be saved for.`);
  const id = own || newId('View-');
  const active = Object.fromEntries(Object.entries(colFilters).filter(([, filter]) => _cfActive(filter)));
  const view = await store.put('saved_view', { ...store.get('saved_view', id), id, name, entityType, colFilters: active, sort });
  return { ok: true, view };
}
