// Seals one object for some installs of an organization, under its author's name.
import { deflateRawSync, inflateRawSync } from 'node:zlib';
import { reasonOf } from '#core/server/trouble.ts';
import type { RecipientKey } from '#team/sharing/shared/transport.ts';
import { decrypt, encrypt } from '#team/sharing/server/door.ts';
import { expandTeam, type Teams } from '../shared/teams.ts';

export const SEAL_PREFIX = 'zs1:';
const largestOpened = 64 * 1024 * 1024;

export type Opened = { ok: true; obj: unknown } | { ok: false; error: string } | { ok?: undefined; notMine: true };

const aadOf = (author: string): Buffer => Buffer.from(`author:${author}`);

/** A key that can't be used fails it: nothing may leave that one of its recipients can't open. */
export function seal(object: unknown, recipients: readonly RecipientKey[], author: string): string {
  if (!recipients.length) throw new Error('nobody to seal to');
  const { iv, tag, data, wrapFor } = encrypt(deflateRawSync(JSON.stringify(object ?? {})), aadOf(author));
  const ks = Object.fromEntries(recipients.map(({ installId, pub }) => [installId, wrapFor(pub)]));
  return SEAL_PREFIX + JSON.stringify({ v: 1, z: 1, iv, tag, d: data, ks });
}

export function open(text: string, me: string, priv: string | undefined, author: string): Opened {
  let envelope;
  try {
    envelope = JSON.parse(text.slice(SEAL_PREFIX.length));
  } catch {
    return { ok: false, error: 'not a sealed envelope' };
  }
  const wrapped = envelope?.ks?.[me];
  if (!wrapped) return { notMine: true };
  if (!priv) return { ok: false, error: 'this install has no private key loaded' };
  try {
    const plain = decrypt({ iv: envelope.iv, tag: envelope.tag, data: envelope.d }, wrapped, priv, aadOf(author));
    return { ok: true, obj: JSON.parse(String(envelope.z ? inflateRawSync(plain, { maxOutputLength: largestOpened }) : plain)) };
  } catch (error) {
    return { ok: false, error: reasonOf(error) };
  }
}

/** The audience, the author, the hub and the managers above the author; nothing for an audience that is no list of installs. */
export function recipientsFor(
  audience: unknown,
  { author = '', hub = '', teams = {} }: { author?: string; hub?: string; teams?: Teams },
): string[] | undefined {
  if (!Array.isArray(audience)) return undefined;
  const managers = Object.keys(teams).filter((manager) => {
    const team = expandTeam(teams, manager);
    return team === '*' || team?.has(author);
  });
  return [...new Set<string>([...audience, author, hub, ...managers].filter(Boolean))];
}
