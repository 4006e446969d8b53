import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import type { Config } from '#core/shared/config.ts';

export interface KeepId {
  /** Writes the side copies when the id changed; true when it did. */
  remember(config: Config): boolean;
  /** The id that this install had before, and where it was found. */
  recover(config: Config): { id: string; from: string } | null;
  recoverOr(config: Config, make: () => string): string;
  /** Removes the copy outside the data folder; gives the number of files. */
  forget(): number;
  files: { local: string; home: string; backups: string };
}

export const isInstallId = (id: unknown): id is string => typeof id === 'string' && /^inst_[0-9a-f]{16}$/.test(id);

/**
 * Keeps the install id outside the configuration, so that one that comes back empty does not turn this computer into
 * a second install. After the erase of a lost computer nothing is kept or brought back.
 */
export function makeKeepId(deps: { dataDir: string; homeDir?: string; log?(line: string): void }): KeepId {
  const { dataDir, homeDir, log = () => {} } = deps;
  // A folder named from where the server starts, such as `data`, is another one for each copy of the app.
  const tag = createHash('sha256').update(resolve(dataDir)).digest('hex').slice(0, 12);
  const files = {
    local: join(dataDir, 'install-id.json'),
    home: homeDir ? join(homeDir, '.zovira', `install-id-${tag}.json`) : '',
    backups: join(dataDir, '.config-backups'),
  };
  let remembered = '';

  const recover: KeepId['recover'] = ({ wiped }) => {
    if (wiped) return null;
    const places: [path: string, from: string][] = [
      [files.local, 'install-id.json beside the settings'],
      [files.home, 'the copy in ~/.zovira'],
      ...newestFirst(files.backups).map((name): [string, string] => [join(files.backups, name), `settings backup ${name}`]),
    ];
    for (const [path, from] of places) {
      const id = readId(path);
      if (id) return { id, from };
    }
    return null;
  };

  return {
    files,
    recover,
    forget() {
      const isThere = Boolean(files.home) && existsSync(files.home);
      if (isThere) rmSync(files.home);
      return Number(isThere);
    },
    remember({ installId: id, wiped }) {
      if (!isInstallId(id) || wiped || id === remembered) return false;
      const text = `${JSON.stringify({ installId: id, dataDir, at: new Date().toISOString() })}\n`;
      for (const path of [files.local, files.home]) if (path && readId(path) !== id) writeQuietly(path, text);
      remembered = id;
      return true;
    },
    recoverOr(config, make) {
      const found = recover(config);
      if (found) {
        log(`[identity] the settings had no install id -- kept ${found.id} from ${found.from} instead of making a new one`);
        return found.id;
      }
      const id = make();
      log(`[identity] no install id anywhere on this computer -- this is a new install: ${id}`);
      return id;
    },
  };
}

function readId(path: string): string | undefined {
  try {
    const { installId } = JSON.parse(readFileSync(path, 'utf8')) as Config;
    return isInstallId(installId) ? installId : undefined;
  } catch {
    return undefined;
  }
}

function newestFirst(folder: string): string[] {
  try {
    return readdirSync(folder)
      .filter((name) => name.endsWith('.json'))
      .sort()
      .reverse();
  } catch {
    return [];
  }
}

/** A side copy that can't be written costs nothing while the configuration is whole. */
function writeQuietly(path: string, text: string): void {
  try {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    writeFileSync(path, text, { mode: 0o600 });
  } catch {
    return;
  }
}
