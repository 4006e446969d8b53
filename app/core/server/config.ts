import type { Config, ConfigChange } from '#core/shared/config.ts';

export type LockAnswer = { ok: true } | { ok: false; error: string };

/** The configuration file with its sealed credentials, and the App Lock that opens them. */
export interface ConfigStore {
  /** A plain value of the caller's own. While the App Lock is engaged its credentials read as empty. */
  load(): Config;
  /**
   * Takes only the keys that change; one set to undefined goes. A function reads and changes in one turn. A credential
   * that didn't open stays as it is stored until a new value is given.
   */
  save(change: Partial<Config> | ((now: Config) => Partial<Config>)): Promise<Config>;
  /**
   * Writes exactly this, with nothing sealed or merged, and no copy of what stood there. Until the next start no other
   * save counts: work that was under way must not bring back what an erase has taken out.
   */
  writeConfigRaw(config: Config): void;
  /** The copy that a window may see: credentials masked or withheld. */
  forPage(): Config;
  /** Saves what a window sent: a masked or empty credential keeps its stored value, null clears it. */
  saveFromPage(sent: ConfigChange): Promise<Config>;
  /** Called after each save; nobody waits for it and it can't fail the save. */
  onSave(listener: (config: Config) => unknown): void;

  /** Called once the credentials can be read: at once, or after each unlock. */
  whenOpen(listener: () => unknown): void;
  isLocked(): boolean;
  hasPassphrase(): boolean;
  unlock(passphrase: string): Promise<boolean>;
  /** Engages the App Lock again; false when no passphrase is set. */
  lock(): boolean;
  setPassphrase(newPass: string, currentPass?: string): Promise<LockAnswer>;
  removePassphrase(currentPass: string): Promise<LockAnswer>;

  /** Whether the key at hand opens what is sealed in another copy of the file, given as its text. */
  opensSealedIn(copy: string): boolean;
  /** Seals what older copies of the file hold in the clear; gives the number of copies rewritten, 0 while locked. */
  sealBackups(): number;
  /** Changes with every save, lock and unlock: the key of whatever is derived from the configuration. */
  version(): number;
  /** The same without a look at the file, which another program may have changed: cheap enough for every request. */
  changes(): number;
  path: string;
  keyPath: string;
}
