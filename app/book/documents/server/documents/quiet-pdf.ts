import { inflateSync } from 'node:zlib';

/** A name in a PDF, each of whose letters may be written as its code. */
function named(name: string): RegExp {
  const letters = [...name].map((letter) => `(?:${letter}|#${letter.charCodeAt(0).toString(16)})`);
  return new RegExp(`/${letters.join('')}`, 'i');
}
const script = named('JavaScript');
const objects = named('ObjStm');
const encrypted = named('Encrypt');

const mostUnpacked = 64 * 1024 * 1024;

function unpacked(bytes: Buffer): string | null {
  try {
    return inflateSync(bytes, { maxOutputLength: mostUnpacked }).toString('latin1');
  } catch {
    return null;
  }
}

/**
 * Whether a PDF surely holds no program: readers run those that a file brings. Objects may be packed into streams, and
 * one that can't be unpacked may hold anything.
 */
export function isQuietPdf(bytes: Buffer): boolean {
  const text = bytes.toString('latin1');
  if (script.test(text) || (encrypted.test(text) && objects.test(text))) return false;
  let last = 0;
  for (const {
    index,
    0: { length },
  } of text.matchAll(/stream\r?\n/g)) {
    if (text.startsWith('end', index - 3)) continue;
    const end = text.indexOf('endstream', index);
    const content = unpacked(bytes.subarray(index + length, end < 0 ? undefined : end));
    if (content === null ? objects.test(text.slice(last, index)) : script.test(content)) return false;
    last = index;
  }
  return true;
}
