import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import {
  backends,
  cleanupPlurals,
  migrateStorage,
  moveLegacyData,
  scrubFieldNames,
  storageInfo,
  storageReset,
  wipeAll,
  wipeLegacyData,
} from '../../shared/storage.ts';
import { moveLegacy, wipeLegacy } from './legacy-file.ts';
import { itemsIn, mergePlurals, migrate, reset } from './older-stores.ts';
import { scrub, wipeAllData } from './wipe.ts';

const flag = z.boolean().optional();
const confirm = z.string().optional();
const backend = z.enum(backends);
const unconfirmed = (): Reply => refuse(400, 'Nothing was deleted: this needs the word WIPE.');
const folderOf = (app: App): string => app.loadConfig().storagePath ?? '';

/** A folder or a file that can't be used is told in a sentence. */
function told<Answer extends object>(work: Promise<Answer>): Promise<(Answer & { ok: true }) | Reply> {
  return work.then(
    (said) => ({ ...said, ok: true }),
    (error: unknown) => refuse(409, reasonOf(error)),
  );
}

export const storageRoutes: Answered[] = [
  answer(storageInfo, {}, (_, app) => ({ ok: true, storagePath: folderOf(app), items: itemsIn(app, folderOf(app)) })),
  answer(storageReset, { confirm, keepBrandKits: flag, keepMasterlog: flag }, async (sent, app) => {
    if (sent.confirm !== 'WIPE') return unconfirmed();
    await app.saveConfig({ storageType: 'sqlite' });
    return told(reset(app, folderOf(app)).then((done) => ({ ...done, storageType: 'sqlite' as const, storagePath: folderOf(app) })));
  }),
  answer(migrateStorage, { fromType: backend, fromPath: z.string(), toType: backend, toPath: z.string() }, (sent, app) =>
    told(migrate(app, sent).then((records) => ({ records }))),
  ),
  answer(cleanupPlurals, {}, (_, app) => told(mergePlurals(app, folderOf(app)).then((report) => ({ report })))),
  answer(wipeAll, { confirm, keepSequences: flag, keepFollowups: flag }, async (sent, app) =>
    sent.confirm === 'WIPE' ? { ok: true, counts: await wipeAllData(app, sent) } : unconfirmed(),
  ),
  answer(scrubFieldNames, {}, async (_, app) => {
    const [contacts, companies] = [await scrub(app, 'contact'), await scrub(app, 'company')];
    return { ok: true, fixed: contacts + companies, contacts, companies };
  }),
  answer(moveLegacyData, {}, (_, app) => told(moveLegacy(app))),
  answer(
    wipeLegacyData,
    { alsoWipeSqliteNotes: flag, alsoWipeSqliteOpps: flag },
    ({ alsoWipeSqliteNotes = false, alsoWipeSqliteOpps = false }, app) => told(wipeLegacy(app, alsoWipeSqliteNotes, alsoWipeSqliteOpps)),
  ),
];
