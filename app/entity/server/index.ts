import { answer, type ServerFeature } from '#core/server/feature.ts';
import { z } from 'zod';
import { isTableName } from '#core/shared/records.ts';
import type { LayoutEntry, LayoutScope } from '../shared/layout.ts';
import { entitySignals, readLayout, saveLayout } from '../shared/layout-routes.ts';
import { answerCustomer } from './customer.ts';
import { answerSaveEml } from './save-eml.ts';
import { signalsOf } from './signals.ts';

const type: z.ZodType<string> = z.string().refine(isTableName, 'a record type is written in lower-case letters, digits and underscores');
const scope: z.ZodType<LayoutScope | undefined> = z.enum(['', 'room', 'life']).optional();
const layout = z.array(z.looseObject({ type: z.string() })) as unknown as z.ZodType<LayoutEntry[]>;

/** The row that holds the layout of a type in a scope. */
function rowId(of: string, within: LayoutScope = ''): string {
  return within ? `layout-${of}-${within}` : `layout-${of}`;
}

export const entity: ServerFeature = {
  routes: [
    answer(readLayout, { type, scope }, (sent, { store }) => {
      const stored = store.get('entity_def', rowId(sent.type, sent.scope));
      return { ok: true, layout: (stored?.['layout'] as LayoutEntry[] | undefined) ?? null };
    }),
    answer(saveLayout, { type, scope, layout }, async (sent, { store }) => {
      const id = rowId(sent.type, sent.scope);
      const own = { id, kind: 'entity-layout', type: sent.type, scope: sent.scope ?? '', layout: sent.layout };
      await store.put('entity_def', { ...store.get('entity_def', id), ...own });
      return { ok: true };
    }),
    ...answerCustomer,
    answerSaveEml,
    answer(entitySignals, { type, id: z.string() }, async (sent, app) => ({ ok: true, ...(await signalsOf(app, sent.type, sent.id)) })),
  ],
};
