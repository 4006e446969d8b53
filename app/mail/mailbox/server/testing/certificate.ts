import { generateKeyPairSync, sign } from 'node:crypto';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';

export interface Certificate {
  key: string;
  cert: string;
}

/** One value of a certificate's binary form (DER): its kind, its length and its content. */
function der(tag: number, ...parts: (Uint8Array | readonly number[])[]): Buffer {
  const content = Buffer.concat(parts.map((part) => Buffer.from(part)));
  const length = content.length < 128 ? [content.length] : [0x82, content.length >> 8, content.length & 255];
  return Buffer.concat([Buffer.from([tag, ...length]), content]);
}

const sequence = (...parts: Uint8Array[]): Buffer => der(0x30, ...parts);
const time = (year: number): Buffer => der(0x18, Buffer.from(`${year}0101000000Z`));
const ecdsaWithSha256 = sequence(der(0x06, [0x2a, 0x86, 0x48, 0xce, 0x3d, 4, 3, 2]));
const commonName = sequence(der(0x31, sequence(der(0x06, [0x55, 4, 3]), der(0x0c, Buffer.from('localhost')))));
const localhost = sequence(der(0x82, Buffer.from('localhost')), der(0x87, [127, 0, 0, 1]));
const isAuthority = sequence(der(0x01, [0xff]));
const extensions = sequence(
  sequence(der(0x06, [0x55, 0x1d, 0x11]), der(0x04, localhost)),
  sequence(der(0x06, [0x55, 0x1d, 0x13]), der(0x04, isAuthority)),
);

let made: Certificate | undefined;

/** A certificate for this computer, made for the test's own process, which alone trusts it. */
export function trustedCertificate(): Certificate {
  return (made ??= makeCertificate());
}

/** One that ended years ago. */
export const endedCertificate = (): Certificate => makeCertificate(2021);

function makeCertificate(until = 2100): Certificate {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'prime256v1' });
  const content = sequence(
    der(0xa0, der(0x02, [2])),
    der(0x02, [1]),
    ecdsaWithSha256,
    commonName,
    sequence(time(2020), time(until)),
    commonName,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(0xa3, extensions),
  );
  const signed = sequence(content, ecdsaWithSha256, der(0x03, [0], sign('sha256', content, privateKey)));
  const cert = `-----BEGIN CERTIFICATE-----\n${signed.toString('base64').replace(/.{64}/g, '$&\n')}\n-----END CERTIFICATE-----\n`;
  setDefaultCACertificates([...getCACertificates('default'), cert]);
  return { key: privateKey.export({ type: 'pkcs8', format: 'pem' }) as string, cert };
}
