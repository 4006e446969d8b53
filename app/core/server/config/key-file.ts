import { randomBytes, scrypt } from 'node:crypto';
import { existsSync, readFileSync, renameSync } from 'node:fs';
import { promisify } from 'node:util';
import type { LockAnswer } from '../config.ts';
import { keepEarlierCopy, replaceFile } from '../files.ts';
import { reasonOf } from '../trouble.ts';
import { decrypt, encrypt } from './cipher.ts';

/** The master key of the sealed credentials, and the App Lock that wraps it under a passphrase. */
export interface KeyFile {
  path: string;
  /** The key while it is in memory: from the start without a passphrase, else from the unlock to the lock. */
  key(): Buffer | undefined;
  hasPassphrase(): boolean;
  unlock(passphrase: string): Promise<boolean>;
  lock(): boolean;
  setPassphrase(newPass: string, currentPass?: string): Promise<LockAnswer>;
  removePassphrase(currentPass: string): Promise<LockAnswer>;
}

const plainForm = /^plain:v1:([0-9a-f]{64})$/i;
const wrappedForm = /^wrapped:v1:([0-9a-f]{32}):([0-9a-f]{24}:[0-9a-f]{32}:[0-9a-f]{64})$/i;

const derive = promisify<string, Buffer, number, object, Buffer>(scrypt);
/** The cost is not stored beside the salt: another one opens no key file that was wrapped with this one. */
const wrappingKey = (passphrase: string, salt: Buffer): Promise<Buffer> =>
  derive(passphrase, salt, 32, { N: 2 ** 15, r: 8, p: 3, maxmem: 2 ** 26 });

async function wrap(key: Buffer, passphrase: string): Promise<string> {
  const salt = randomBytes(16);
  return `wrapped:v1:${salt.toString('hex')}:${encrypt(await wrappingKey(passphrase, salt), key)}`;
}

async function unwrap(text: string, passphrase: string): Promise<Buffer | undefined> {
  const [, plain] = plainForm.exec(text) ?? [];
  if (plain) return Buffer.from(plain, 'hex');
  const [, salt, sealed] = wrappedForm.exec(text) ?? [];
  return salt && sealed ? decrypt(await wrappingKey(passphrase, Buffer.from(salt, 'hex')), sealed) : undefined;
}

const isWhole = (text: string): boolean => plainForm.test(text) || wrappedForm.test(text);
const readText = (path: string): string => (existsSync(path) ? readFileSync(path, 'utf8').trim() : '');

/** The copy goes first: should the second write fail, the key file still rules and the next start mends the copy. */
function write(path: string, text: string): void {
  replaceFile(`${path}.bak`, text);
  replaceFile(path, text);
}

function putBack(path: string, kept: string, log: (line: string) => void): void {
  const fault = existsSync(path) ? 'damaged' : 'missing';
  try {
    replaceFile(path, kept);
    log(`[config] secret.key was ${fault} -- put back from secret.key.bak`);
  } catch (error) {
    log(`[config] could not put secret.key back: ${reasonOf(error)}`);
  }
}

/** A full disk must not keep a whole key from being used: the next start tries again. */
function renewCopy(path: string, text: string, log: (line: string) => void): void {
  try {
    replaceFile(`${path}.bak`, text);
  } catch (error) {
    log(`[config] could not renew secret.key.bak: ${reasonOf(error)}`);
  }
}

/** The earlier key stays beside it: the settings that were set aside are sealed with that one. */
function takeRestoredKey(path: string): void {
  if (existsSync(path)) {
    keepEarlierCopy(`${path}.pre-restore`);
    replaceFile(`${path}.pre-restore`, readText(path) ?? '');
  }
  renameSync(`${path}.restore`, path);
}

/** Keys that restores set aside open the settings beside them, and must not do so without a passphrase once there is one. */
async function wrapSetAside(path: string, passphrase: string): Promise<void> {
  const latest = `${path}.pre-restore`;
  for (let number = 1, file = latest; existsSync(file); file = `${latest}-${number++}`) {
    const [, plain] = plainForm.exec(readText(file)) ?? [];
    if (plain) replaceFile(file, await wrap(Buffer.from(plain, 'hex'), passphrase));
  }
}

/** The key file's text, from a staged restore or the second copy where need be; a new key only where there was none. */
function readKeyFile(path: string, log: (line: string) => void): string {
  if (existsSync(`${path}.restore`)) takeRestoredKey(path);
  const text = readText(path);
  const kept = readText(`${path}.bak`);
  if (isWhole(text)) {
    if (kept !== text) renewCopy(path, text, log);
    return text;
  }
  if (isWhole(kept)) {
    putBack(path, kept, log);
    return kept;
  }
  if (existsSync(path)) {
    log('[config] unrecognized secret.key format — credentials stay sealed');
    return text;
  }
  const made = `plain:v1:${randomBytes(32).toString('hex')}`;
  write(path, made);
  log('[config] created secret.key (credentials-at-rest key)');
  return made;
}

export function openKeyFile(path: string, log: (line: string) => void): KeyFile {
  let key: Buffer | undefined;
  let wrapped = true;
  try {
    const [, plain] = plainForm.exec(readKeyFile(path, log)) ?? [];
    if (plain) key = Buffer.from(plain, 'hex');
    wrapped = !plain;
  } catch (error) {
    log(`[config] keyfile init failed: ${reasonOf(error)}`);
  }

  const unlock = async (passphrase: string): Promise<boolean> => {
    const text = readText(path);
    const found = await unwrap(text, passphrase);
    if (!found) return false;
    key = found;
    wrapped = !plainForm.test(text);
    return true;
  };
  const rewrite = (text: string): LockAnswer => {
    try {
      write(path, text);
      wrapped = !plainForm.test(text);
      return { ok: true };
    } catch (error) {
      return { ok: false, error: reasonOf(error) };
    }
  };

  return {
    path,
    key: () => key,
    hasPassphrase: () => wrapped,
    unlock,
    lock() {
      if (wrapped) key = undefined;
      return wrapped;
    },
    async setPassphrase(newPass, currentPass = '') {
      if (wrapped && !(await unlock(currentPass))) return { ok: false, error: 'Current passphrase is wrong' };
      if (!key) return { ok: false, error: 'Key unavailable — unlock first' };
      if (newPass.length < 6) return { ok: false, error: 'Passphrase must be at least 6 characters' };
      const answer = rewrite(await wrap(key, newPass));
      if (answer.ok) await wrapSetAside(path, newPass).catch((error) => log(`[config] could not lock an earlier key: ${reasonOf(error)}`));
      return answer;
    },
    async removePassphrase(currentPass) {
      if (wrapped && !(await unlock(currentPass))) return { ok: false, error: 'Passphrase is wrong' };
      if (!key) return { ok: false, error: 'Key unavailable' };
      return rewrite(`plain:v1:${key.toString('hex')}`);
    },
  };
}
