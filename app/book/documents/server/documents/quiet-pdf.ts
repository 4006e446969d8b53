import { inflateSync } from 'node:zlib';
import type { PDFDocumentProxy } from 'pdfjs-dist';

/** A name in a PDF, each of whose letters may be written as its code. */
function named(name: string): RegExp {
  const letters = [...name].map((letter) => `(?:${letter}|#${letter.charCodeAt(0).toString(16)})`);
  return new RegExp(`/${letters.join('')}`, 'i');
}
const script = named('JavaScript');
const objects = named('ObjStm');
const encrypted = named('Encrypt');

/** A PDF that may be read but not changed or copied from: its objects are hidden from whoever doesn't decrypt them. */
export function isSealedPdf(bytes: Buffer): boolean {
  const text = bytes.toString('latin1');
  return encrypted.test(text) && !script.test(text);
}

interface Leading {
  url?: string | null;
  dest?: unknown;
  action?: string | null;
}
/** What leads nowhere may run a program instead. */
const leads = ({ url, dest, action }: Leading): boolean => Boolean(url || dest || action);

/** The same as `isQuietPdf` of one that is sealed. */
export async function runsNothing(pdf: PDFDocumentProxy): Promise<boolean> {
  const lines = (await pdf.getOutline()) ?? [];
  for (const { items } of lines) lines.push(...items);
  if ((await pdf.hasJSActions()) || !lines.every(leads)) return false;
  for (let number = 1; number <= pdf.numPages; number += 1) {
    const page = await pdf.getPage(number);
    const annotations = (await page.getAnnotations()) as (Leading & { subtype?: string; actions?: object | null })[];
    if ((await page.getJSActions()) || annotations.some((one) => one.actions || (one.subtype === 'Link' && !leads(one)))) return false;
    page.cleanup();
  }
  return true;
}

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
