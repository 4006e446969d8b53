import { rawLines } from '#core/shared/raw-lines.ts';

/** What a model thinks aloud before it answers; some servers leave out the mark that opens it. */
const thoughts = /^\s*(?:<(think|thinking|reasoning)>[^]*?(?:<\/\1>|$)|(?:(?!<think)[^])*?<\/think>)\s*/i;

/** A model's answer without its thoughts, which are nobody's to read, store or send. */
export function withoutThoughts(text: string): string {
  return text.replace(thoughts, '');
}

const otherWords: { readonly [word: string]: string } = { None: 'null', NaN: 'null', True: 'true', False: 'false' };

/**
 * Models break lines within texts, leave a comma before the end and explain themselves in comments. Some write `None` for
 * nothing, and 48,000 as people do.
 */
function mended(json: string): string {
  const pieces = /"(?:[^"\\]|\\[^])*"|\/\/[^\n]*|,(?=\s*[}\]])|\b(?:None|NaN|True|False)\b|(?<=:\s*)-?[1-9]\d{0,2}(?:,\d{3})+(?!,?\d)/g;
  return json.replace(pieces, (piece) => {
    if (piece.startsWith('"')) return piece.replace(/[\n\r\t]/g, (mark) => JSON.stringify(mark).slice(1, -1));
    return otherWords[piece] ?? (/^-?\d/.test(piece) ? piece.replaceAll(',', '') : '');
  });
}

/** What models write into a field for which they found nothing. */
const nothing = new RegExp(
  rawLines`
    ^(?:
      n/a|unknown|null|undefined|[-–—]+|
      (?:(?:(?:this |the )?(?:information|data|details?) (?:is |are |was )?)?not|none|no (?:public )?(?:information|data|details)) (?:publicly |currently |explicitly )?
      (?:available|specified|provided|mentioned|stated|given|found|known|listed|disclosed)(?: (?:in|on|by) .{1,60})?
    )\.?$
  `,
  'i',
);

/** Elsewhere "none" may be an answer, such as which competitors there are. */
const noDetail = /^(?:none|nil|tbd|not applicable)\.?$/i;
const detail = /(?:name|title|e-?mail|phone|url|website|domain|city|date)$/i;

const link = /^\[([^\]]+)\]\((?:mailto:|tel:)?([^()\s]+)\)$/;

/** A field's value without what only stands in for one, and without the marks of a link. */
export function plainValue(field: string, value: unknown): unknown {
  if (typeof value !== 'string') return value;
  const text = value.trim();
  if (nothing.test(text) || (noDetail.test(text) && detail.test(field))) return '';
  const [, words, address] = link.exec(text) ?? [];
  // In a list of sources, name and address both count.
  if (!words || /^\d+$/.test(field)) return value;
  return /url|link|web|site|domain|source|e-?mail/i.test(field) ? address : words;
}

function parsed(json: string): unknown {
  for (const one of [json, mended(json)])
    try {
      return JSON.parse(one, plainValue);
    } catch {
      // The next may be read.
    }
  return undefined;
}

/** Where the object or list that begins at a place ends; -1 where it is never closed. */
function endOf(text: string, from: number): number {
  const marks = /"(?:[^"\\]|\\[^])*"|[[{]|[\]}]/g;
  marks.lastIndex = from;
  let depth = 0;
  for (let found = marks.exec(text); found; found = marks.exec(text)) {
    if (found[0].startsWith('"')) continue;
    depth += /[[{]/.test(found[0]) ? 1 : -1;
    if (!depth) return marks.lastIndex;
  }
  return -1;
}

/** How many brackets of a text are tried. */
const mostTried = 200;

/** The longest object or list in an answer: the words around it may hold brackets too, or an example. */
function jsonIn(text: string, isWanted: (found: unknown) => boolean): unknown {
  let [longest, length] = [null as unknown, 0];
  const opening = /[[{]/g;
  for (let tried = 0, mark = opening.exec(text); mark && tried < mostTried; tried += 1, mark = opening.exec(text)) {
    const end = endOf(text, mark.index);
    const found = end < 0 ? undefined : parsed(text.slice(mark.index, end));
    const isJson = /^[[{]\s*["[{]/.test(text.slice(mark.index, mark.index + 100));
    // An answer that was cut off, or is broken, is none: a piece of it would pass for the whole.
    if (end < 0 && isJson) return null;
    if (found === undefined && !isJson) continue;
    // What stands within another is a part of it, and no answer.
    opening.lastIndex = end;
    if (found !== undefined && isWanted(found) && end - mark.index > length) [longest, length] = [found, end - mark.index];
  }
  return longest;
}

/** Some models put their one object into a list. */
const alone = (found: unknown): unknown => (Array.isArray(found) && found.length === 1 ? (found[0] as unknown) : found);

/** The JSON object in an AI's answer, which may have words or marks around it. What says that nothing is known is empty. */
export function answerObject(text: string): { [key: string]: unknown } | null {
  const isObject = (found: unknown): boolean => typeof alone(found) === 'object' && !Array.isArray(alone(found));
  return alone(jsonIn(text, isObject)) as { [key: string]: unknown } | null;
}

/** A list, or the only one that an object holds: some models answer with nothing but objects. */
function listIn(found: unknown): unknown[] | null {
  const lists = Array.isArray(found) ? [found as unknown[]] : Object.values(Object(found) as object).filter(Array.isArray);
  return lists.length === 1 ? (lists[0] as unknown[]) : null;
}

/** The JSON list in an AI's answer. */
export function answerList(text: string): unknown[] | null {
  return listIn(jsonIn(text, (found) => listIn(found) !== null));
}
