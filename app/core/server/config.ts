import type { Config } from '#core/shared/config.ts';

export type LockAnswer = { ok: true } | { ok: false; error: string };

/** The configuration file with its sealed credentials, and the App Lock that opens them. */
export interface ConfigStore {
  load(): Config;
  save(change: Partial<Config> | ((now: Config) => Partial<Config>)): Promise<Config>;
  /** The copy that a window may see: credentials masked or withheld. */
  forPage(): Config;

  isLocked(): boolean;
  hasPassphrase(): boolean;
  unlock(passphrase: string): boolean;
  /** Engages the App Lock again; false when no passphrase is set. */
  lock(): boolean;
  setPassphrase(newPass: string, currentPass?: string): LockAnswer;
  removePassphrase(currentPass: string): LockAnswer;

  /** Changes with every save, lock and unlock: the key of whatever is derived from the configuration. */
  version(): number;
  path: string;
  keyPath: string;
}
