// The organization key: what its members seal with it, and the two strings that carry it to a new install.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

const [keyBytes, nonceBytes, tagBytes] = [32, 12, 16];

function keyOf(text: string): Buffer | undefined {
  const key = Buffer.from(text, 'base64');
  return key.length === keyBytes ? key : undefined;
}

/** Nonce, tag and ciphertext in base64. */
export function _tsEncrypt(object: unknown, keyB64: string): string {
  const key = keyOf(keyB64);
  if (!key) throw new Error('bad org key');
  const nonce = randomBytes(nonceBytes);
  const cipher = createCipheriv('aes-256-gcm', key, nonce);
  const sealed = Buffer.concat([cipher.update(JSON.stringify(object ?? {})), cipher.final()]);
  return Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64');
}

/** Nothing for whatever does not open. */
export function _tsDecrypt(envelope: string, keyB64: string): unknown {
  const [key, bytes] = [keyOf(keyB64), Buffer.from(envelope, 'base64')];
  if (!key || bytes.length <= nonceBytes + tagBytes) return undefined;
  try {
    const opener = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, nonceBytes), { authTagLength: tagBytes });
    opener.setAuthTag(bytes.subarray(nonceBytes, nonceBytes + tagBytes));
    return JSON.parse(Buffer.concat([opener.update(bytes.subarray(nonceBytes + tagBytes)), opener.final()]).toString());
  } catch {
    return undefined;
  }
}

export interface Pairing {
  orgId: string;
  keyB64: string;
}
const [orgId, keyText] = ['([a-z0-9][a-z0-9._-]{0,80})', '([A-Za-z0-9_-]{40,50})'];
const pairing = new RegExp(`^zvorg1:${orgId}:${keyText}$`);
const invite = new RegExp(`^zvteam1:${orgId}:([A-Z0-9-]{4,24}):${keyText}$`);

export function _tsPairingParse(text: string): Pairing | undefined {
  const [, id, key = ''] = pairing.exec(text.trim()) ?? [];
  const opened = Buffer.from(key, 'base64url');
  return id && opened.length === keyBytes ? { orgId: id, keyB64: opened.toString('base64') } : undefined;
}

/** Reads a team invite; the code is empty for a plain pairing string. */
export function _tsInviteParse(text: string): (Pairing & { code: string }) | undefined {
  const [, id, code = '', key] = invite.exec(text.trim()) ?? [];
  const read = _tsPairingParse(id ? `zvorg1:${id}:${key}` : text);
  return read && { ...read, code };
}

const inText = (keyB64: string): string => Buffer.from(keyB64, 'base64').toString('base64url');

export function pairingString({ orgId, keyB64 }: Pairing): string {
  return `zvorg1:${orgId}:${inText(keyB64)}`;
}
export function teamInvite({ orgId, keyB64 }: Pairing, code: string): string {
  return `zvteam1:${orgId}:${code}:${inText(keyB64)}`;
}
