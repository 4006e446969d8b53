import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import {
  applyMoves,
  deleteRule,
  saveRule,
  scanFolder,
  tidyFile,
  tidyLog,
  tidyRules,
  undoRun,
  type ArmReport,
  type NewRule,
  type TidyRule,
} from '../shared/tidy.ts';
import { fileByRules, followFolder, newcomers } from './rules.ts';
import { apply, newestRuns, putBack, scan, undo } from './runs.ts';
import { _watchResolve, folderOf, folderWatches, makeFolderWatches, rulesOf } from './watches.ts';

const arm = (app: App): ArmReport => app.use(folderWatches)._armFolderWatches();

async function keepRule(app: App, { id, ...rule }: NewRule & { id?: string }): Promise<{ ok: true } | Reply> {
  // One whose folder or account has gone can still be switched off.
  if (rule.enabled) {
    const folder = _watchResolve(app, folderOf(app, rule));
    if (!folder.ok) return refuse(400, folder.error);
    if (rule.action === 'account' && !accountWith(app.store, rule.targetId)) return refuse(400, 'That account is not on file any more.');
    if (rule.action === 'folder' && !rule.targetName?.trim()) return refuse(400, 'A folder needs a name.');
  }
  await app.store.put('tidy_rule', { ...rule, id: id || newId('Rule-', 5), dir: rule.dir.trim() || '~/Desktop' });
  arm(app);
  return { ok: true };
}

/** Its account may have another name by now. */
const named = ({ store }: App, rule: TidyRule): TidyRule => ({
  ...rule,
  ...(rule.action === 'account' && { targetName: accountWith(store, rule.targetId)?.name || rule.targetName || '' }),
});

const text = z.string().default('');
const optional = z.string().optional();

export const tidy: ServerFeature = {
  services: [provide(folderWatches, makeFolderWatches), provide(putBack, () => new Map()), provide(newcomers, () => new Map())],
  routes: [
    answer(scanFolder, { path: z.string() }, async ({ path }, app) => {
      const folder = _watchResolve(app, path);
      return folder.ok ? { ok: true, ...(await scan(app, folder.path)) } : refuse(400, folder.error);
    }),
    answer(
      applyMoves,
      { path: z.string(), moves: z.array(z.object({ name: z.string(), dest: z.string() })) },
      async ({ path, moves }, app) => {
        const folder = _watchResolve(app, path);
        if (!folder.ok) return refuse(400, folder.error);
        const { run, failed } = await apply(app, folder.path, moves);
        if (!run.moved && failed[0]) return refuse(400, `Nothing was moved. ${failed[0].name}: ${failed[0].error}`, { failed });
        return { ok: true, id: run.id, moved: run.moved, filed: run.filed, folders: [...new Set(run.what.map(({ to }) => to))], failed };
      },
    ),
    answer(undoRun, { id: z.string() }, async ({ id }, app) => ({ ok: true, ...(await undo(app, id)) })),
    answer(tidyLog, {}, (_, app) => ({ ok: true, runs: newestRuns(app) })),
    answer(tidyRules, {}, (_, app) => ({ ok: true, rules: rulesOf(app).map((rule) => named(app, rule)), watches: arm(app) })),
    answer(
      saveRule,
      {
        id: optional,
        dir: text,
        match: text,
        exts: text,
        action: z.enum(['auto', 'account', 'folder']),
        targetId: optional,
        targetName: optional,
        enabled: z.boolean().default(true),
      },
      (sent, app) => keepRule(app, sent),
    ),
    answer(deleteRule, { id: z.string() }, async ({ id }, app) => {
      await app.store.remove('tidy_rule', id);
      arm(app);
      return { ok: true };
    }),
    answer(tidyFile, { path: z.string(), source: optional }, async ({ path }, app) => ({ ok: true, filed: await fileByRules(app, path) })),
  ],
  onWrite: (write, app) => followFolder(app, write),
  start(app) {
    app.after('the folder watches', 2000, () => arm(app));
    // A folder on another disk comes and goes.
    app.every('the folder watches', 5 * 60_000, () => arm(app));
    app.config.onSave(() => app.after('the folder watches', 0, () => arm(app)));
  },
};
