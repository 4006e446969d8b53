import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Config } from '#core/shared/config.ts';
import type { ConfigStore } from '../config.ts';
import type { ConfigRules } from '../feature.ts';

export function openConfig(dataDir: string, _rules: ConfigRules[] = []): ConfigStore {
  mkdirSync(dataDir, { recursive: true });
  const path = join(dataDir, 'zovira.config.json');
  let version = 0;
  const load = (): Config => {
    try {
      return JSON.parse(readFileSync(path, 'utf8')) as Config;
    } catch {
      return {};
    }
  };
  return {
    path,
    keyPath: join(dataDir, 'secret.key'),
    load,
    async save(change) {
      const now = load();
      const next = { ...now, ...(typeof change === 'function' ? change(now) : change) };
      writeFileSync(`${path}.new`, JSON.stringify(next, null, 2), { mode: 0o600 });
      renameSync(`${path}.new`, path);
      version += 1;
      return next;
    },
    forPage: load,
    isLocked: () => false,
    hasPassphrase: () => false,
    unlock: () => true,
    lock: () => false,
    setPassphrase: () => ({ ok: false, error: 'Key unavailable — unlock first' }),
    removePassphrase: () => ({ ok: false, error: 'Key unavailable' }),
    version: () => version,
  };
}
