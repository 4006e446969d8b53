import { Parser } from 'htmlparser2';
import { isSignature } from '#core/server/html-sanitize.ts';
import { signatureHtml, type Signing } from '../../shared/signature.ts';

const marks = /data-zv-sig|data-signature|gmail_signature|id="?Signature/;
/** Behind that stands only what others said before. */
const htmlRead = 100_000;
const longestSignature = 1500;

/** The text of the signatures that the programs which wrote an HTML mail have marked as such. */
function signaturesIn(html: string): string[] {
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
  return signatures;
}

/**
 * The same words in a plain text, whole lines of it. There a link has its address behind it, and a picture its name. A text
 * that begins with them greets that person, or is nothing else.
 */
function inText(signature: string): RegExp | [] {
  const words = signature.match(/[\p{L}\p{N}]+/gu);
  if (!words || signature.length > longestSignature) return [];
  const address = '<[^<>\\n]*>|\\(https?:[^()\\n]*\\)';
  const between = `(?:${address}|[^\\p{L}\\p{N}<])`;
  const picture = '(?:\\[(?:image|cid):[^\\]\\n]*\\]\\s*)?';
  return new RegExp(`(?<=\\n)${picture}[^\\p{L}\\p{N}\\n]*${words.join(`${between}+`)}(?:${address}|[^\\p{L}\\p{N}\\n<])*$`, 'mu');
}

/** Takes the signatures marked in an HTML mail out of its texts, and the user's own, which others quote unmarked. */
export function signatureCutter({ signature }: Signing, html: string): (text: string) => string {
  const own = `<div data-zv-sig="1">${signatureHtml({ signature })}</div>`;
  const patterns = [own, html].flatMap(signaturesIn).flatMap(inText);
  return (text) =>
    patterns
      .reduce((rest, one) => rest.replace(one, ''), text)
      .replace(/\n{3,}/g, '\n\n')
      .trim();
}
