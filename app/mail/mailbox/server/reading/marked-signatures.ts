import { Parser } from 'htmlparser2';
import { isSignature } from '#core/server/html-sanitize.ts';

const marks = /data-zv-sig|data-signature|gmail_signature|id="?Signature/;
/** Behind that stands only what others said before. */
const htmlRead = 100_000;
const longestSignature = 1500;

/** The words of the signatures that the programs which wrote an HTML mail have marked as such. */
function signaturesIn(html: string): string[][] {
  if (!marks.test(html)) return [];
  const signatures: string[] = [];
  let [depth, signature] = [0, ''];
  const parser = new Parser({
    onopentag(_name, attributes) {
      if (depth || isSignature(attributes)) depth += 1;
      signature += ' ';
    },
    ontext(text) {
      if (depth) signature += text;
    },
    onclosetag() {
      if (depth === 1) signatures.push(signature);
      depth = Math.max(0, depth - 1);
      if (!depth) signature = '';
    },
  });
  parser.end(html.slice(0, htmlRead));
  return signatures.filter(({ length }) => length < longestSignature).map((text) => text.match(/[\p{L}\p{N}]+/gu) ?? []);
}

/** The own words of an HTML mail without the signatures marked in it. What is a signature alone stays. */
export function withoutSignatures(text: string, html: string): string {
  const between = '[^\\p{L}\\p{N}]+';
  return signaturesIn(html).reduce((rest, words) => {
    if (!words.length) return rest;
    const signature = new RegExp(`^[^\\p{L}\\p{N}\\n]*${words.join(between)}[^\\p{L}\\p{N}\\n]*$`, 'mu');
    return (
      rest
        .replace(signature, '')
        .replace(/\n{3,}/g, '\n\n')
        .trim() || rest
    );
  }, text);
}
