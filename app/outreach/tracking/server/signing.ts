import { createHash, createHmac } from 'node:crypto';

/** The id that stands in every tracked mail. Nobody can tell the secret from it, and only the secret reads its figures. */
export function _trackPid(secret: string): string {
  return createHash('sha256').update(secret).digest('hex').slice(0, 24);
}

export function linkSignature(key: string, pid: string, token: string, url: string): string {
  return createHmac('sha256', key).update([pid, token, url].join('\n')).digest('base64url').slice(0, 22);
}
