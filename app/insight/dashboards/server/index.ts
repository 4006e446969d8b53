import { z } from 'zod';
import { answer, provide, type ServerFeature, type Shape } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { isTableName, newId } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { type NewNames, newNameOf } from '#book/records/shared/new-names.ts';
import { recordQueries } from '#ai/tools/server/door.ts';
import { aggregations, queryMeta, queryRecords, summarizeRecords, type RecordQuery } from '../shared/query.ts';
import { cardKinds, changePages, summaryPages, withChanges, type SummaryCard } from '../shared/summary-page.ts';
import { fillSlot } from './fill-tool.ts';
import { entityQuery, makeEntityQuery } from './query.ts';
import { slotRoutes } from './slots.ts';
import { summarize } from './summarize.ts';

const filter = z.object({ field: z.string(), op: z.string().optional(), value: z.union([z.string(), z.number()]).optional() });
const order = z.object({ field: z.string(), dir: z.enum(['asc', 'desc']).optional() });
const query = {
  type: z.string(),
  filters: z.array(filter).max(50).optional(),
  match: z.enum(['all', 'any']).optional(),
  sort: order.nullish(),
  limit: z.number().int().min(0).optional(),
  fields: z.array(z.string()).optional(),
} as Shape<RecordQuery>;
const { fields: _, ...choice } = query;

const text = z.string().optional();
const summaryCard = z.object({
  id: z.string(),
  kind: z.enum(cardKinds),
  title: text,
  w: z.number().int().min(2).max(12).optional(),
  h: z.number().int().min(1).max(8).optional(),
  query: z.object({ ...query, mode: z.enum(['table', 'list']).optional() }).optional(),
  metric: z.object({ agg: z.enum(aggregations).optional(), field: text, format: text }).optional(),
  ai: z
    .object({
      source: z.enum(['custom', 'saved']).optional(),
      prompt: text,
      promptName: text,
      lastResult: text,
      lastAt: text,
      lastCount: z.number().optional(),
    })
    .optional(),
}) as z.ZodType<SummaryCard>;
const content = z.object({ title: z.string().trim(), cards: z.array(summaryCard) });
const page = content.extend({ id: text });

function withNewNames(card: SummaryCard, names: NewNames): SummaryCard {
  const named = (field: string): string => newNameOf(names, field);
  const { query: asked, metric } = card;
  return {
    ...card,
    ...(asked && {
      query: {
        ...asked,
        fields: asked.fields?.map(named),
        filters: asked.filters?.map((one) => ({ ...one, field: named(one.field) })),
        sort: asked.sort && { ...asked.sort, field: named(asked.sort.field) },
      },
    }),
    ...(metric?.field && { metric: { ...metric, field: named(metric.field) } }),
  };
}

export const dashboards: ServerFeature = {
  services: [provide(entityQuery, makeEntityQuery)],
  aiTools: [fillSlot],
  async onFieldsRenamed(type, names, { store }) {
    for (const { id, cards } of store.getAll('summary_page'))
      if (cards.some(({ query: asked }) => asked?.type === type))
        await store.patch('summary_page', id, {
          cards: cards.map((card) => (card.query?.type === type ? withNewNames(card, names) : card)),
        });
  },
  routes: [
    ...slotRoutes,
    answer(queryMeta, { type: z.string().optional() }, async ({ type = '' }, app) => {
      const queries = app.use(recordQueries);
      const fields = type ? await queries._queryDiscoverFields(type) : [];
      // Values stay in the records of a type that a field was taken off.
      const gone = new Set(app.use(customTypes).all().get(type)?.removedFields);
      return { ok: true, types: queries._queryTypeList(), fields: fields.filter(({ key }) => !gone.has(key)) };
    }),
    answer(
      queryRecords,
      { ...query, aggregate: z.object({ agg: z.enum(aggregations), field: z.string() }).optional() },
      async (asked, app) => {
        if (!isTableName(asked.type)) return refuse(400, `There is no record type named "${asked.type}".`);
        return app.use(entityQuery)(asked);
      },
    ),
    answer(summarizeRecords, { ...choice, prompt: z.string().min(1) }, (asked, app) => summarize(app, asked)),
    answer(summaryPages, {}, async (_sent, { store }) => {
      const pages = await store.find('summary_page');
      return { ok: true, pages: pages.toSorted((a, b) => (a.createdAt ?? '').localeCompare(b.createdAt ?? '')) };
    }),
    answer(
      changePages,
      z.union([
        z.object({ action: z.literal('upsert'), page, before: content.optional() }),
        z.object({ action: z.literal('remove'), id: z.string() }),
      ]),
      async (sent, { store }) => {
        if (sent.action === 'remove') {
          await store.remove('summary_page', sent.id);
          return { ok: true };
        }
        const { id, ...own } = sent.page;
        const known = id ? store.get('summary_page', id) : null;
        if (id && !known) return refuse(404, 'This page was deleted in another window.');
        const now = known && sent.before ? withChanges(known, sent.before, own) : own;
        return { ok: true, page: await store.put('summary_page', { ...known, ...now, id: id || newId('Summary-') }) };
      },
    ),
  ],
};
