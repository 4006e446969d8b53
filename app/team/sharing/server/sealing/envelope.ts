import { reasonOf } from '#core/server/trouble.ts';
import { _E2E_ROUTING, type Envelope, type RecipientKey, type TransportRecord } from '../../shared/transport.ts';
import { decrypt, encrypt } from './cipher.ts';

type Log = (line: string) => void;

const routing: ReadonlySet<string> = new Set(_E2E_ROUTING);
const noKeyYet = 'this machine has no encryption key yet';
const otherKey =
  'it was sealed to a different key than this machine holds — most likely this install is newer than the last time the sender shared with you';

export function _e2eSeal(payload: object, recipients: readonly RecipientKey[] | string): Envelope {
  const given = typeof recipients === 'string' ? [{ installId: '', pub: recipients }] : recipients;
  const list = given.filter(({ pub }) => pub);
  if (!list.length) throw new Error('no recipient public key to seal to');
  const { wrapFor, ...ciphered } = encrypt(Buffer.from(JSON.stringify(payload)));
  const slots = list.flatMap(({ installId, pub }, at): [string, string][] => {
    try {
      return [[installId || `k${at}`, wrapFor(pub)]];
    } catch {
      // One broken key must not keep a share from the address's other machines.
      return [];
    }
  });
  if (!slots[0]) throw new Error('no recipient public key could be used');
  return { v: list.length > 1 ? 2 : 1, k: slots[0][1], ks: Object.fromEntries(slots), ...ciphered };
}

/** Tries every slot: a few attempts cost less than knowing which is this install's. */
export function _e2eOpen(envelope: Envelope, priv: string): Record<string, unknown> {
  let failure: unknown = new Error('no wrapped key on this envelope could be opened');
  for (const wrapped of new Set([envelope.k, ...Object.values(envelope.ks ?? {})].filter(Boolean))) {
    try {
      return JSON.parse(decrypt(envelope, wrapped, priv).toString());
    } catch (error) {
      failure = error;
    }
  }
  throw failure;
}

const fieldsOf = (record: object, isWanted: (field: string) => boolean): object =>
  Object.fromEntries(Object.entries(record).filter(([field]) => isWanted(field)));

/** Nothing when it could not be sealed: the clear record is never the fallback. */
export function _e2eWrap(record: TransportRecord, recipients: readonly RecipientKey[], log: Log): TransportRecord | undefined {
  try {
    const payload = fieldsOf(record, (field) => !routing.has(field));
    return { ...(fieldsOf(record, (field) => routing.has(field)) as TransportRecord), e2e: _e2eSeal(payload, recipients) };
  } catch (error) {
    log(`[e2e] seal failed, holding the record: ${reasonOf(error)}`);
    return undefined;
  }
}

/**
 * Opens with the current key, then with the retired ones. Who sent it, and under which id, is what stands outside the seal,
 * whatever the inside says.
 */
export function _e2eUnwrap(
  record: TransportRecord,
  priv: string | undefined,
  retired: readonly string[] = [],
  failed: (why: string) => void = () => {},
): TransportRecord {
  const { e2e, ...outside } = record;
  if (!e2e) return record;
  if (!priv) return { ...record, _e2eSealed: true, _e2eReason: noKeyYet };
  const failures: unknown[] = [];
  for (const key of [priv, ...retired].filter(Boolean)) {
    try {
      return { ...fieldsOf(_e2eOpen(e2e, key), (field) => !routing.has(field) && !/^(_k$|_e2e|e2e$)/.test(field)), ...outside };
    } catch (error) {
      failures.push(error);
    }
  }
  failed(reasonOf(failures[0]));
  return { ...record, _e2eSealed: true, _e2eReason: otherKey };
}
