import type { Config } from '#core/shared/config.ts';
import '#core/shared/self.ts';
import '#team/sharing/shared/config.ts';
import '../shared/config.ts';
import { _tsDecrypt } from '#team/organization/server/door.ts';
import { open, SEAL_PREFIX, type Opened } from './seal.ts';

/** Opens what was sealed for some installs, this one among them, or for the whole organization. */
export function decode(config: Config, text: string, author: string): Opened {
  const { orgSyncKey = '', installId = '', e2ePrivKey, e2ePrevKeys = [] } = config;
  if (!text.startsWith(SEAL_PREFIX)) {
    const obj = _tsDecrypt(text, orgSyncKey);
    return obj === undefined ? { ok: false, error: 'it does not open with the organization’s key' } : { ok: true, obj };
  }
  const first = open(text, installId, e2ePrivKey, author);
  if (first.ok !== false) return first;
  // What was sealed before this install's keys were renewed.
  return e2ePrevKeys.map(({ priv }) => open(text, installId, priv, author)).find(({ ok }) => ok) ?? first;
}
