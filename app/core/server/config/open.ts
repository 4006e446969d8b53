import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Config } from '#core/shared/config.ts';
import type { ConfigStore } from '../config.ts';
import type { ConfigRules } from '../feature.ts';
import { keepDatedCopy, writeStored } from './file.ts';
import { openKeyFile } from './key-file.ts';
import { sealBackups } from './older-copies.ts';
import { changeFromPage, _redactConfig } from './page-copy.ts';
import { _hardenStoragePerms } from './permissions.ts';
import { copyOf, type Fields } from './places.ts';
import { makeReader } from './reader.ts';
import { makeSealing, unopened, type Unopened } from './sealing.ts';

export function openConfig(dataDir: string, rules: ConfigRules[] = [], log: (line: string) => void = console.log): ConfigStore {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const path = join(dataDir, 'zovira.config.json');
  const keyFile = openKeyFile(join(dataDir, 'secret.key'), log);
  const sealing = makeSealing(rules, keyFile.key);
  const mintedOnce = rules.flatMap((rule) => rule.mintedOnce ?? []);
  const listeners: ((config: Config) => unknown)[] = [];
  const openers: (() => unknown)[] = [];
  let followUp: Promise<void> | undefined;
  const { read, forget } = makeReader(path, dataDir, rules, sealing, log);
  const load = (): Config => copyOf(read().opened) as Config;

  const write = (change: Fields & Unopened): void => {
    const { stored, opened } = read();
    const readLocked = (key: string): boolean => change[key] === '' && !!change[unopened]?.[key];
    const changed = Object.entries(change).filter(([key, value]) => !readLocked(key) && !isDeepStrictEqual(value, opened[key]));
    if (!changed.length) return;
    const next = { ...stored, ...sealing.seal({ ...Object.fromEntries(changed), [unopened]: opened[unopened] }) };
    for (const key of mintedOnce) next[key] ||= stored[key];
    keepDatedCopy(path, new Date());
    writeStored(path, next);
    forget();
  };

  /** Shared by the saves of one turn; nothing in it can fail a save. */
  const afterSave = (): Promise<void> =>
    (followUp ??= Promise.resolve().then(() => {
      followUp = undefined;
      _hardenStoragePerms(path);
      for (const listener of listeners) void attempt(() => listener(load()), log);
    }));
  const save: ConfigStore['save'] = async (change) => {
    write((typeof change === 'function' ? change(load()) : change) as Fields);
    const saved = load();
    await afterSave();
    return saved;
  };
  const withKey = async <Done>(change: Promise<Done>): Promise<Done> => {
    const wasLocked = !keyFile.key();
    const done = await change;
    forget();
    if (wasLocked && keyFile.key()) for (const listener of openers) void attempt(listener, log);
    return done;
  };

  return {
    path,
    keyPath: keyFile.path,
    load,
    save,
    forPage: () => _redactConfig(read().opened as Config, rules),
    saveFromPage: (sent) => save((now) => changeFromPage(sent, now, rules)),
    onSave: (listener) => void listeners.push(listener),
    isLocked: () => !keyFile.key(),
    hasPassphrase: keyFile.hasPassphrase,
    whenOpen(listener) {
      openers.push(listener);
      if (keyFile.key()) void attempt(listener, log);
    },
    unlock: (passphrase) => withKey(keyFile.unlock(passphrase)),
    lock() {
      forget();
      return keyFile.lock();
    },
    setPassphrase: (newPass, currentPass) => withKey(keyFile.setPassphrase(newPass, currentPass)),
    removePassphrase: (currentPass) => withKey(keyFile.removePassphrase(currentPass)),
    sealBackups: () => (keyFile.key() ? sealBackups(path, sealing) : 0),
    version: () => read().version,
  };
}

async function attempt(work: () => unknown, log: (line: string) => void): Promise<void> {
  try {
    await work();
  } catch (error) {
    log(`[config] what follows a save or an unlock failed: ${error instanceof Error ? error.message : error}`);
  }
}
