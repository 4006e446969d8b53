import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { appMark } from '#core/server/http/mark.ts';
import { systemPrograms, type SystemPrograms } from '#core/server/platform/system-programs.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _vaultRoot } from './tree.ts';

const setIcon = `use framework "AppKit"
on run argv
  set picture to current application's NSImage's alloc()'s initWithContentsOfFile:(item 1 of argv)
  current application's NSWorkspace's sharedWorkspace()'s setIcon:picture forFile:(item 2 of argv) options:0
end run`;

/** Puts the root into the Finder's sidebar and gives it the product's icon. A program that is missing leaves it plain. */
async function _vaultDecorate(programs: SystemPrograms, root: string): Promise<void> {
  if (programs.platform !== 'darwin') return;
  await programs.run('mysides', ['add', 'zovira', pathToFileURL(root).href]);
  const folder = await mkdtemp(join(tmpdir(), 'zovira-icon-'));
  try {
    const drawing = join(folder, 'zovira-icon.svg');
    await writeFile(drawing, appMark);
    await programs.run('qlmanage', ['-t', '-s', '512', '-o', folder, drawing]);
    if (existsSync(`${drawing}.png`)) await programs.script(setIcon, [`${drawing}.png`, root]);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

export const _vaultEnabled = (app: App): boolean => app.loadConfig().vaultEnabled !== false;

export interface VaultRoot {
  /** The root once it exists; null when the Documents folder is off or can't be made. */
  _vaultEnsure(): Promise<string | null>;
}
export const vaultRoot: Service<VaultRoot> = service('the Documents folder');

export function makeVaultRoot(app: App): VaultRoot {
  let isDecorated = false;
  return {
    async _vaultEnsure() {
      if (!_vaultEnabled(app)) return null;
      const root = _vaultRoot(app);
      try {
        await mkdir(root, { recursive: true });
      } catch (error) {
        app.log(`[vault] ensure failed: ${reasonOf(error)}`);
        return null;
      }
      if (!isDecorated) app.after('the look of the Documents folder', 0, () => _vaultDecorate(app.use(systemPrograms), root));
      isDecorated = true;
      return root;
    },
  };
}
