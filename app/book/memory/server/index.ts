import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';
import { orgShelf } from '#book/documents/shared/document.ts';
import { buildMemory, memoryAsk, memoryKinds, memorySearch, memoryStatus, type MemoryStatus } from '../shared/memory.ts';
import { makeMemoryBuilds, memoryBuilds } from './build.ts';
import { _draftShelf, memory as memoryDoor, _recall, transcriptJobs } from './door.ts';
import { makeDraftShelf } from './draft-shelf.ts';
import { memRoute } from './embedding.ts';
import { makeNearest, nearest } from './nearest.ts';
import { ask, recallFor, search } from './search.ts';
import { accountOf } from './sources.ts';
import { makeMemoryTable, memoryTable } from './table.ts';
import { makeTranscriptJobs } from './transcripts.ts';

function statusOf(app: App): MemoryStatus {
  const config = app.loadConfig();
  const counts: MemoryStatus['counts'] = {};
  for (const { kind, passages } of app.use(memoryTable).counts()) counts[kind] = (counts[kind] ?? 0) + passages;
  const { model, why } = memRoute(config);
  return {
    ok: true,
    job: app.use(memoryBuilds).job(),
    counts,
    model,
    why,
    lastIndexAt: config.memLastIndexAt ?? '',
    autoIndex: config.memAutoIndex !== false,
  };
}

const filing = ['companyId', 'partnerId', 'entityType', 'entityId'];
const question = { q: z.string().trim().min(1), k: z.int().min(1).max(50).optional(), mode: z.string().optional() };
const failed = (error: unknown): Refused => ({ ok: false, error: reasonOf(error) });

export const memory: ServerFeature = {
  services: [
    provide(memoryDoor, (app) => ({
      search: search.bind(null, app),
      removeRef: app.use(memoryTable).removeRef,
      invalidateCache: app.use(memoryTable).invalidate,
    })),
    provide(_recall, (app) => recallFor.bind(null, app)),
    provide(_draftShelf, makeDraftShelf),
    provide(transcriptJobs, makeTranscriptJobs),
    provide(memoryTable, makeMemoryTable),
    provide(memoryBuilds, makeMemoryBuilds),
    provide(nearest, makeNearest),
  ],
  routes: [
    answer(buildMemory, { kinds: z.array(z.string()).optional(), full: z.boolean().optional() }, (sent, app) =>
      app.use(memoryBuilds).start(sent),
    ),
    answer(memoryStatus, {}, (_, app) => statusOf(app)),
    answer(memorySearch, question, (sent, app) => search(app, sent).then((found) => ({ ok: true as const, ...found }), failed)),
    answer(memoryAsk, question, (sent, app) => ask(app, sent).catch(failed)),
  ],
  onWrite({ action, table, record, previous }, app) {
    if (Object.hasOwn(memoryKinds, table)) {
      const isGone = action === 'delete' || record['inboxHidden'] || record['deletedAt'];
      if (isGone) app.use(memoryTable).removeRef(table, record.id);
      // What was put on another account must not be recalled for the one before until the next build.
      else if (previous && filing.some((field) => record[field] !== previous[field]))
        app.use(memoryTable).refile(table, record.id, accountOf(app, record));
    }
    if (table !== 'document' || ![record, previous].some((one) => one?.['entityType'] === orgShelf.entityType)) return;
    const hasChanged = ['entityType', 'textExtractedAt', 'filename'].some((field) => record[field] !== previous?.[field]);
    if (hasChanged && action === 'update') app.use(_draftShelf).reindex();
  },
  afterErase(app, rows) {
    for (const { table, id } of rows) if (Object.hasOwn(memoryKinds, table)) app.use(memoryTable).removeRef(table, id);
  },
  wiping: {
    async after(app, tables) {
      const table = app.use(memoryTable);
      for (const kind of tables) for await (const ids of table.refIds(kind)) for (const id of ids) table.removeRef(kind, id);
    },
  },
  start(app) {
    app.every('the memory’s index', 5 * 60_000, () => app.use(memoryBuilds)._memAutoTick());
  },
};
