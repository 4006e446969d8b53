import { createHash, createPublicKey, generateKeyPair } from 'node:crypto';
import { promisify } from 'node:util';
import { plainAddress } from '../../shared/transport.ts';

export async function newKeyPair(): Promise<{ e2ePrivKey: string; e2ePubKey: string }> {
  const { privateKey, publicKey } = await promisify(generateKeyPair)('rsa', {
    modulusLength: 2048,
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });
  return { e2ePrivKey: privateKey, e2ePubKey: publicKey };
}

/** The name under which an address's keys are published, the same here and at the relay. */
export function _e2eEmailKey(address: string): string {
  return createHash('sha256').update(plainAddress(address)).digest('hex');
}

export function isRsaKey(pem: string): boolean {
  try {
    return pem.startsWith('-----BEGIN PUBLIC KEY-----') && createPublicKey(pem).asymmetricKeyType === 'rsa';
  } catch {
    return false;
  }
}
