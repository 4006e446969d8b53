import type { App } from '#core/server/app.ts';
import { answer, provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import { z } from 'zod';
import { isTableName } from '#core/shared/records.ts';
import type { LayoutEntry, LayoutScope } from '../shared/layout.ts';
import { entitySignals, readLayout, saveLayout } from '../shared/layout-routes.ts';
import { makeCoreLayouts } from './core-layouts.ts';
import { answerCustomer } from './customer.ts';
import { coreLayouts, recordPages } from './door.ts';
import { makeLayoutRedesign, type LayoutRedesign } from './layout-redesign.ts';
import { readRow, rowId } from './layout-rows.ts';
import { answerNeeds } from './needs/answer-needs.ts';
import { answerPrint } from './print.ts';
import { makeRecordPages } from './record-pages.ts';
import { answerSaveEml } from './save-eml.ts';
import { signalsOf } from './signals.ts';

const type: z.ZodType<string> = z.string().refine(isTableName, 'a record type is written in lower-case letters, digits and underscores');
const scope: z.ZodType<LayoutScope | undefined> = z.enum(['', 'room', 'life']).optional();
const layout = z.array(z.looseObject({ type: z.string() })) as unknown as z.ZodType<LayoutEntry[]>;

const redesign: Service<LayoutRedesign> = service('the arrangement of record pages');
/** Brings the saved pages up to date, once in the life of the server. */
const arrangement: Service<() => Promise<void>> = service('arranged record pages');

function makeArrangement({ use, log }: App): () => Promise<void> {
  const arrange = async (): Promise<void> => {
    await use(redesign).applyOnce();
    await use(coreLayouts).apply();
  };
  let running: Promise<void> | undefined;
  return () =>
    (running ??= arrange().catch((error: unknown) => log(`[layout-redesign] ${error instanceof Error ? error.message : String(error)}`)));
}

export const recordPage: ServerFeature = {
  services: [
    provide(coreLayouts, makeCoreLayouts),
    provide(redesign, makeLayoutRedesign),
    provide(arrangement, makeArrangement),
    provide(recordPages, makeRecordPages),
  ],
  routes: [
    // Whoever opens a page first sees it as it will stay, and what they arrange is not rearranged a moment later.
    answer(readLayout, { type, scope }, async (sent, { store, use }) => {
      await use(arrangement)();
      return { ok: true, layout: readRow(store, sent.type, sent.scope)?.layout ?? null };
    }),
    answer(saveLayout, { type, scope, layout }, async (sent, { store, use }) => {
      await use(arrangement)();
      const id = rowId(sent.type, sent.scope);
      const own = { id, kind: 'entity-layout', type: sent.type, scope: sent.scope ?? '', layout: sent.layout };
      await store.put('entity_def', { ...store.get('entity_def', id), ...own });
      return { ok: true };
    }),
    ...answerCustomer,
    ...answerNeeds,
    answerPrint,
    answerSaveEml,
    answer(entitySignals, { type, id: z.string() }, async (sent, app) => ({ ok: true, ...(await signalsOf(app, sent.type, sent.id)) })),
  ],
  start({ after, use }) {
    after('the arrangement of record pages', 5_000, () => use(arrangement)());
  },
};
