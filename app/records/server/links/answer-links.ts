import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { pruneLinks, recordLinks } from '../../shared/link-routes.ts';
import { customTypes } from '../door.ts';
import { displayName } from '../../shared/record-texts.ts';
import { singularLabel } from '../../shared/type-label.ts';
import { findByIds } from './find-by-id.ts';

export const answerLinks: Answered[] = [
  answer(recordLinks, { id: z.string() }, ({ id }, { store, use }) => {
    const ids = store.getLinked(id);
    const found = findByIds(store, ids);
    const types = use(customTypes).all();
    const links = ids.flatMap((other) => {
      const { type, record } = found.get(other) ?? {};
      if (!type || !record) return [];
      return [{ id: other, entityId: other, entityType: type, entityLabel: singularLabel(type, types.get(type)), name: displayName(type, record) || other, record }];
    });
    return { ok: true, links, dangling: ids.length - links.length };
  }),
  answer(pruneLinks, { id: z.string().min(1) }, async ({ id }, { store }) => {
    const ids = store.getLinked(id);
    const found = findByIds(store, ids);
    const dangling = ids.filter((other) => !found.has(other));
    for (const other of dangling) await store.unlink(id, other);
    return { ok: true, pruned: dangling.length };
  }),
];
