import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import type { ConfigKeys } from '#core/shared/config.ts';
import type { ConfigStore } from '../config.ts';

/**
 * A key that the install makes for itself once, in hexadecimal. Empty while the stored one can't be read, because the
 * App Lock is engaged or restored settings wait for their key: a new one would orphan whatever relies on it.
 */
export async function mintedKey(config: ConfigStore, name: keyof ConfigKeys, bytes: number): Promise<string> {
  if (config.isLocked() || existsSync(`${config.keyPath}.restore`)) return '';
  const isWhole = (key: unknown): key is string => typeof key === 'string' && /^[0-9a-f]+$/.test(key) && key.length === bytes * 2;
  const stored = config.load()[name];
  if (isWhole(stored)) return stored;
  const made = randomBytes(bytes).toString('hex');
  const saved = await config.save((now) => (isWhole(now[name]) ? {} : { [name]: made }));
  return String(saved[name]);
}
