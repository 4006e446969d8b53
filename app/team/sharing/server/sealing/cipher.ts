import { constants, createCipheriv, createDecipheriv, privateDecrypt, publicEncrypt, randomBytes } from 'node:crypto';

/** In base64. */
export interface Ciphered {
  iv: string;
  tag: string;
  data: string;
}

const oaep = { padding: constants.RSA_PKCS1_OAEP_PADDING, oaepHash: 'sha256' };
const bytes = (base64: string): Buffer => Buffer.from(base64, 'base64');

/** Encrypts under a fresh content key, which `wrapFor` wraps for one public key at a time. `bound` must be shown again to decrypt. */
export function encrypt(plain: Buffer, bound?: Buffer): Ciphered & { wrapFor(pub: string): string } {
  const [key, iv] = [randomBytes(32), randomBytes(12)];
  const cipher = createCipheriv('aes-256-gcm', key, iv);
  if (bound) cipher.setAAD(bound);
  const data = Buffer.concat([cipher.update(plain), cipher.final()]).toString('base64');
  return {
    iv: iv.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
    data,
    wrapFor: (pub) => publicEncrypt({ key: pub, ...oaep }, key).toString('base64'),
  };
}

export function decrypt({ iv, tag, data }: Ciphered, wrappedKey: string, priv: string, bound?: Buffer): Buffer {
  const key = privateDecrypt({ key: priv, ...oaep }, bytes(wrappedKey));
  const decipher = createDecipheriv('aes-256-gcm', key, bytes(iv), { authTagLength: 16 }).setAuthTag(bytes(tag));
  if (bound) decipher.setAAD(bound);
  return Buffer.concat([decipher.update(bytes(data)), decipher.final()]);
}
