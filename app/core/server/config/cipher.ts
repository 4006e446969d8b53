import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

const algorithm = 'aes-256-gcm';
const mark = 'enc:v1:';

/** Gives `iv:tag:cipher`, each in hexadecimal. */
export function encrypt(key: Buffer, data: Buffer): string {
  const iv = randomBytes(12);
  const cipher = createCipheriv(algorithm, key, iv);
  const hidden = Buffer.concat([cipher.update(data), cipher.final()]);
  return [iv, cipher.getAuthTag(), hidden].map((part) => part.toString('hex')).join(':');
}

/** What `encrypt` took, or undefined when the key is another or the text is damaged. */
export function decrypt(key: Buffer, text: string): Buffer | undefined {
  const [iv, tag, hidden, ...more] = text.split(':').map((part) => Buffer.from(part, 'hex'));
  if (!iv || !tag || !hidden || more.length) return undefined;
  try {
    const decipher = createDecipheriv(algorithm, key, iv, { authTagLength: 16 }).setAuthTag(tag);
    return Buffer.concat([decipher.update(hidden), decipher.final()]);
  } catch {
    return undefined;
  }
}

export function isSealed(text: unknown): text is string {
  return typeof text === 'string' && text.startsWith(mark);
}

export function sealText(key: Buffer, text: string): string {
  return isSealed(text) ? text : mark + encrypt(key, Buffer.from(text));
}

/** Whether the key is the one that sealed the credentials in this text of a configuration. */
export function opensSealedIn(key: Buffer, text: string): boolean {
  const sealed = text.match(/enc:v1:[\da-f:]+/gi) ?? [];
  return sealed.some((one) => openText(key, one) !== undefined);
}

export function openText(key: Buffer, sealed: string): string | undefined {
  return decrypt(key, sealed.slice(mark.length))?.toString();
}
