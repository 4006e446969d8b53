// The sealed backup file, and the key of an organization that alone opens it.
//
//   magic line · header as one line of JSON · ciphertext · tag of 16 bytes
//
// Each file has a key of its own: from a fresh X25519 pair, whose public half stands in the header, and the organization's.
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  randomBytes,
  type KeyObject,
} from 'node:crypto';
import { createReadStream } from 'node:fs';
import { open, rename, rm, type FileHandle } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { troubleOf } from '#core/server/trouble.ts';
import type { BackupMeta } from '../../shared/vault.ts';

export const MAGIC = 'zovira sealed backup';
const cipherName = 'aes-256-gcm';
const tagBytes = 16;
const mostHead = 8192;
const pieceBytes = 1_048_576;

export interface KeyPair {
  publicKey: string;
  privateKey: string;
}
export interface Header {
  v: 1;
  /** The public key made for this file. */
  epk: string;
  iv: string;
  /** Which organization key it is sealed to. */
  fp?: string;
  meta?: BackupMeta;
}

const url = (key: string): string => Buffer.from(key, 'base64').toString('base64url');
const publicObject = (key: string): KeyObject => createPublicKey({ key: { kty: 'OKP', crv: 'X25519', x: url(key) }, format: 'jwk' });
const rawOf = (key: KeyObject, part: 'x' | 'd'): string =>
  Buffer.from(key.export({ format: 'jwk' })[part] ?? '', 'base64url').toString('base64');

/** What stands before the 32 bytes of an X25519 private key in the form that Node reads. */
const privateHead = Buffer.from('302e020100300506032b656e04220420', 'hex');
function privateObject(key: string): KeyObject {
  const bytes = Buffer.from(key, 'base64');
  if (bytes.length !== 32) throw new Error('That is no organization key.');
  return createPrivateKey({ key: Buffer.concat([privateHead, bytes]), format: 'der', type: 'pkcs8' });
}

export function newKey(): KeyPair {
  const { publicKey, privateKey } = generateKeyPairSync('x25519');
  return { publicKey: rawOf(publicKey, 'x'), privateKey: rawOf(privateKey, 'd') };
}
export function publicOf(privateKey: string): string {
  return rawOf(createPublicKey(privateObject(privateKey)), 'x');
}
/** A public key as people compare it: `3F2A-9C01-77BE`. */
export function fingerprint(publicKey: string): string {
  const digest = createHash('sha256').update(Buffer.from(publicKey, 'base64')).digest('hex').toUpperCase();
  return (digest.slice(0, 12).match(/.{4}/g) ?? []).join('-');
}

/** No two of them look alike, and none is taken for another when it is read out. */
const letters = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';
const inLetters = (bits: string): string =>
  (bits.match(/.{1,5}/g) ?? []).map((five) => letters[Number.parseInt(five.padEnd(5, '0'), 2)]).join('');
const bitsOf = (bytes: Uint8Array): string => Array.from(bytes, (byte) => byte.toString(2).padStart(8, '0')).join('');
const [keyLetters, checkLetters] = [52, 5];

const checkOf = (key: Uint8Array): string =>
  inLetters(bitsOf(createHash('sha256').update('recovery key').update(key).digest())).slice(0, checkLetters);

/** The private key in a form that can be written down: `ZVV1` and twelve groups, the last of which checks the others. */
export function recoveryCode(privateKey: string): string {
  const key = Buffer.from(privateKey, 'base64');
  const text = inLetters(bitsOf(key)) + checkOf(key);
  return ['ZVV1', ...(text.slice(0, 12).match(/.{4}/g) ?? []), ...(text.slice(12).match(/.{5}/g) ?? [])].join('-');
}

export function parseRecovery(typed: string): string {
  const text = typed
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '')
    .replace(/^ZVV1/, '');
  if (text.length !== keyLetters + checkLetters) throw new Error('That is not a whole recovery key: it has 12 groups after ZVV1.');
  const places = Array.from(text.slice(0, keyLetters), (letter) => letters.indexOf(letter));
  if (places.includes(-1)) throw new Error('That recovery key has a character that cannot be in one.');
  const bits = places.map((place) => place.toString(2).padStart(5, '0')).join('');
  const key = Buffer.from(Array.from({ length: 32 }, (_, at) => Number.parseInt(bits.slice(at * 8, at * 8 + 8), 2)));
  if (checkOf(key) !== text.slice(keyLetters)) throw new Error('That recovery key does not check out: a character is wrong somewhere.');
  return key.toString('base64');
}

/** Bound to both public keys, so that a file opens with the pair that it was made for and no other. */
function keyFor(secret: Buffer, filePublic: string, orgPublic: string): Buffer {
  const salt = Buffer.concat([filePublic, orgPublic].map((key) => Buffer.from(key, 'base64')));
  return Buffer.from(hkdfSync('sha256', secret, salt, 'zovira backup file 1', 32));
}

export async function sealFile(from: string, to: string, publicKey: string, meta: BackupMeta = {}): Promise<{ bytes: number }> {
  const own = generateKeyPairSync('x25519');
  const epk = rawOf(own.publicKey, 'x');
  const secret = diffieHellman({ privateKey: own.privateKey, publicKey: publicObject(publicKey) });
  const iv = randomBytes(12);
  const header: Header = { v: 1, epk, iv: iv.toString('base64'), fp: fingerprint(publicKey), meta };
  const head = Buffer.from(`${MAGIC}\n${JSON.stringify(header)}\n`);
  const cipher = createCipheriv(cipherName, keyFor(secret, epk, publicKey), iv).setAAD(head);
  const sealed = await open(to, 'w', 0o600);
  try {
    await sealed.writeFile(head);
    await pipeline(createReadStream(from, { highWaterMark: pieceBytes }), cipher, into(sealed));
    await sealed.writeFile(cipher.getAuthTag());
    return { bytes: (await sealed.stat()).size };
  } finally {
    await sealed.close();
  }
}

/** Goes on where the file stands. */
function into(file: FileHandle): (pieces: AsyncIterable<Buffer>) => Promise<void> {
  return async (pieces) => {
    for await (const piece of pieces) await file.writeFile(piece);
  };
}

export interface Head {
  header: Header;
  /** Both lines, as they are authenticated. */
  head: Buffer;
  /** Of the whole file. */
  bytes: number;
}
export async function readHeader(path: string): Promise<Head> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(mostHead), 0, mostHead, 0);
    const first = buffer.indexOf(10);
    const second = first < 0 ? -1 : buffer.indexOf(10, first + 1);
    if (second < 0 || second >= bytesRead || buffer.toString('utf8', 0, first) !== MAGIC)
      throw new Error('This is not a zovira organization backup.');
    let header: Header;
    try {
      header = JSON.parse(buffer.toString('utf8', first + 1, second));
    } catch {
      throw new Error('This backup’s header cannot be read.');
    }
    if (Object(header).v !== 1) throw new Error('This backup was made by a newer zovira.');
    return { header, head: Buffer.from(buffer.subarray(0, second + 1)), bytes: (await file.stat()).size };
  } finally {
    await file.close();
  }
}

/** Writes what was sealed, and only once all of it is known to be genuine; what stood at that path stays until then. */
export async function openFile(from: string, to: string, privateKey: string): Promise<BackupMeta> {
  const { header, head, bytes } = await readHeader(from);
  const end = bytes - tagBytes;
  if (end < head.length) throw new Error('This backup is cut short.');
  const publicKey = publicOf(privateKey);
  if (header.fp && header.fp !== fingerprint(publicKey))
    throw new Error(`This backup was locked with a different organization key (${header.fp}).`);
  const partial = `${to}.partial`;
  try {
    const secret = diffieHellman({ privateKey: privateObject(privateKey), publicKey: publicObject(header.epk) });
    const tag = await buffer(createReadStream(from, { start: end }));
    const opener = createDecipheriv(cipherName, keyFor(secret, header.epk, publicKey), Buffer.from(header.iv, 'base64'), {
      authTagLength: tagBytes,
    });
    opener.setAAD(head).setAuthTag(tag);
    const plain = await open(partial, 'w', 0o600);
    try {
      // A range can't be empty: a sealed file of no bytes has only its tag to be checked.
      if (end > head.length)
        await pipeline(createReadStream(from, { start: head.length, end: end - 1, highWaterMark: pieceBytes }), opener, into(plain));
      else opener.final();
      await plain.sync();
    } finally {
      await plain.close();
    }
    await rename(partial, to);
    return header.meta ?? {};
  } catch (error) {
    await rm(partial, { force: true });
    throw new Error(
      troubleOf(error, 'This backup could not be opened') ??
        'This backup does not open with this key, or it has been changed since it was made.',
      { cause: error },
    );
  }
}
