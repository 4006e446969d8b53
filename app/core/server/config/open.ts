import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Config } from '#core/shared/config.ts';
import type { ConfigStore } from '../config.ts';
import type { ConfigRules } from '../feature.ts';
import { makeAppLock } from './app-lock.ts';
import { opensSealedIn } from './cipher.ts';
import { backupPath, keepDatedCopy, writeStored } from './file.ts';
import { openKeyFile } from './key-file.ts';
import { merge } from './merge.ts';
import { sealBackups } from './older-copies.ts';
import { changeFromPage, _redactConfig } from './page-copy.ts';
import { _hardenStoragePerms } from './permissions.ts';
import { copyOf, type Fields } from './places.ts';
import { makeReader } from './reader.ts';
import { makeSealing } from './sealing.ts';

export function openConfig(dataDir: string, rules: ConfigRules[] = [], log: (line: string) => void = console.log): ConfigStore {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const path = join(dataDir, 'zovira.config.json');
  const keyFile = openKeyFile(join(dataDir, 'secret.key'), log);
  const sealing = makeSealing(rules, keyFile.key);
  const mintedOnce = rules.flatMap((rule) => rule.mintedOnce ?? []);
  const { read, ...reader } = makeReader(path, dataDir, rules, sealing, log);
  let changes = 0;
  const forget = (): void => {
    changes += 1;
    reader.forget();
  };
  const load = (): Config => copyOf(read().opened) as Config;

  const attempt = async (work: () => unknown): Promise<void> => {
    try {
      await work();
    } catch (error) {
      log(`[config] what follows a save or an unlock failed: ${error instanceof Error ? error.message : error}`);
    }
  };
  const listeners: ((config: Config) => unknown)[] = [];
  let followUp: Promise<void> | undefined;
  /** Shared by the saves of one turn; nothing in it can fail a save. */
  const afterSave = (): Promise<void> =>
    (followUp ??= Promise.resolve().then(() => {
      followUp = undefined;
      _hardenStoragePerms(path);
      for (const listener of listeners) void attempt(() => listener(load()));
    }));

  let isFinal = false;

  /** Reads, merges and writes in one turn, so saves at once lose nothing of each other. */
  const save: ConfigStore['save'] = async (change) => {
    if (isFinal) return load();
    const next = merge(read(), (typeof change === 'function' ? change(load()) : change) as Fields, sealing, mintedOnce);
    if (next) {
      keepDatedCopy(path, new Date());
      writeStored(path, next);
      forget();
    }
    const saved = load();
    await afterSave();
    return saved;
  };

  return {
    path,
    keyPath: keyFile.path,
    load,
    save,
    writeConfigRaw(config) {
      isFinal = true;
      writeStored(path, config as Fields);
      rmSync(backupPath(path), { force: true });
      forget();
    },
    forPage: () => _redactConfig(read().opened as Config, rules),
    saveFromPage: (sent) => save((now) => changeFromPage(sent, now, rules)),
    onSave: (listener) => void listeners.push(listener),
    ...makeAppLock(keyFile, forget, (work) => void attempt(work)),
    opensSealedIn(copy) {
      const key = keyFile.key();
      return key !== undefined && opensSealedIn(key, copy);
    },
    sealBackups: () => (sealing.isOpen() ? sealBackups(path, sealing) : 0),
    version: () => read().version,
    changes: () => changes,
  };
}
