import type { ConfigStore } from '../config.ts';
import type { KeyFile } from './key-file.ts';

type AppLock = Pick<ConfigStore, 'whenOpen' | 'isLocked' | 'hasPassphrase' | 'unlock' | 'lock' | 'setPassphrase' | 'removePassphrase'>;

/** The App Lock over the key file; `changed` is called whenever credentials may read otherwise than before. */
export function makeAppLock(keyFile: KeyFile, changed: () => void, attempt: (work: () => unknown) => void): AppLock {
  const openers: (() => unknown)[] = [];
  const isLocked = (): boolean => !keyFile.key();
  const after = async <Done>(change: Promise<Done>): Promise<Done> => {
    const wasLocked = isLocked();
    const done = await change;
    changed();
    if (wasLocked && !isLocked()) openers.forEach(attempt);
    return done;
  };
  return {
    isLocked,
    hasPassphrase: keyFile.hasPassphrase,
    whenOpen(listener) {
      openers.push(listener);
      if (!isLocked()) attempt(listener);
    },
    unlock: (passphrase) => after(keyFile.unlock(passphrase)),
    lock() {
      changed();
      return keyFile.lock();
    },
    setPassphrase: (newPass, currentPass) => after(keyFile.setPassphrase(newPass, currentPass)),
    removePassphrase: (currentPass) => after(keyFile.removePassphrase(currentPass)),
  };
}
