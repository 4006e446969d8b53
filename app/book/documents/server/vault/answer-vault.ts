import { constants, existsSync } from 'node:fs';
import { access, mkdir } from 'node:fs/promises';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { fromHome, homeFolder } from '#core/server/home-folder.ts';
import { insideFolder, liesIn } from '#core/server/inside-folder.ts';
import { copyAnew, sameBytes } from '#core/server/move-file.ts';
import { make } from '#core/server/platform/os-open.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { ownerOf, type Owner } from '../../shared/document.ts';
import { _vaultFileTypeFolder } from '../../shared/file-kind.ts';
import { openVault, saveVaultConfig, syncVault, vaultConfig } from '../../shared/vault.ts';
import { findFile, pathFields, withSuffix, type StoredFile } from '../documents/stored-file.ts';
import { _vaultEnabled, vaultRoot } from './root.ts';
import { _vaultHome, _vaultRoot, _vaultSafe, _vaultTypeFolder, ownHome } from './tree.ts';

function _vaultTypeEnabled(app: App, type: string): boolean {
  return _vaultEnabled(app) && app.loadConfig().vaultTypes?.[type] !== false;
}

/** Gives the file's path in the tree, after copying it there when it lies elsewhere; null when it was not mirrored. */
async function _vaultMirror(app: App, { document, path, name }: StoredFile): Promise<string | null> {
  const owner = ownerOf(document);
  const root = _vaultTypeEnabled(app, owner.entityType) && (await app.use(vaultRoot)._vaultEnsure());
  if (!root) return null;
  if (await insideFolder(root, path)) return path;
  try {
    const { typeFolder, recName } = ownHome(app, owner);
    const wanted = join(root, typeFolder, recName, _vaultFileTypeFolder(name, document.mimeType), _vaultSafe(name) || 'file');
    if (await sameBytes(path, wanted)) return wanted;
    const free = existsSync(wanted) ? withSuffix(wanted, String(app.now())) : wanted;
    await copyAnew(path, free);
    return free;
  } catch (error) {
    app.log(`[vault] mirror failed: ${reasonOf(error)}`);
    return null;
  }
}

async function sync(app: App): Promise<number> {
  let mirrored = 0;
  for (const { id } of await app.store.findLiteSoon('document', [])) {
    const found = await findFile(app, id);
    if (found instanceof Reply) continue;
    const path = await _vaultMirror(app, found);
    if (!path) continue;
    if (path !== found.document.absPath) await app.store.patch('document', id, pathFields(app, path));
    mirrored += 1;
  }
  return mirrored;
}

async function changeRoot(app: App, typed: string): Promise<{ ok: true; root: string } | Reply> {
  if (!isAbsolute(fromHome(app, typed))) return refuse(400, 'Give the whole path of a folder, such as ~/Documents/zovira.');
  const [root, former] = [resolve(fromHome(app, typed)), _vaultRoot(app)];
  // Any file below the root can be named by a document, also by one that a colleague sent.
  if ([homeFolder(app), app.dataDir].some((folder) => folder === root || liesIn(root, folder)))
    return refuse(400, 'Choose a folder of its own for the documents, such as ~/Documents/zovira.');
  try {
    await mkdir(root, { recursive: true });
    await access(root, constants.W_OK);
  } catch (error) {
    return refuse(400, `zovira cannot write to ${root} (${(error as NodeJS.ErrnoException).code}).`);
  }
  await app.saveConfig(({ vaultFormerRoots = [] }) => ({
    vaultRoot: typed.trim(),
    vaultFormerRoots: [...new Set([...vaultFormerRoots, former])].filter((one) => one !== root),
  }));
  return { ok: true, root };
}

/** The folder of a record's files; one that was renamed by hand is where they lie now. */
export async function recordFolder(app: App, owner: Owner): Promise<string> {
  const { typeFolder, recName } = _vaultHome(app, owner);
  const all = join(_vaultRoot(app), typeFolder);
  const usual = join(all, recName);
  if (existsSync(usual)) return usual;
  for (const { id } of await app.store.find('document', { entityId: owner.entityId })) {
    const file = await findFile(app, id);
    if (!(file instanceof Reply) && liesIn(all, file.path)) return join(all, relative(all, file.path).split(sep)[0]!);
  }
  return usual;
}

export const answerVault: Answered[] = [
  answer(openVault, { sub: z.string().optional(), companyId: z.string().optional() }, async ({ sub, companyId }, app) => {
    await app.use(vaultRoot)._vaultEnsure();
    const account = companyId && accountWith(app.store, companyId);
    if (companyId && !account) return refuse(404, 'That account is not on file any more.');
    const root = account
      ? await recordFolder(app, { entityType: account.type, entityId: account.id })
      : join(_vaultRoot(app), sub ? _vaultTypeFolder(app, sub) : '');
    await mkdir(root, { recursive: true });
    return make().open(root) ? { ok: true, root } : refuse(500, 'The file manager could not be started.');
  }),
  answer(vaultConfig, {}, (_, app) => ({ ok: true, root: _vaultRoot(app) })),
  answer(saveVaultConfig, { root: z.string() }, ({ root }, app) => changeRoot(app, root)),
  answer(syncVault, {}, async (_, app) => ({ ok: true, mirrored: await sync(app) })),
];
