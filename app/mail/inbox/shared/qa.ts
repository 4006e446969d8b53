import type { BaseRecord } from '#core/shared/records.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { route, type Route } from '#core/shared/route.ts';

/** The questions of a mail under one of its headings, with what the user answers. */
export interface QaCategory {
  /** Empty for those before the first heading. */
  cat: string;
  items: { q: string; a: string }[];
}
/** The answers to one mail's questions, as they were last saved. */
export interface QaDraft extends BaseRecord {
  key: string;
  companyId?: string;
  subject?: string;
  cats: QaCategory[];
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    qa_draft: QaDraft;
  }
}
export const readQaDraft: Route<{ key: string }, { ok: true; draft?: Pick<QaDraft, 'cats'> }> = route('GET', '/api/qa-draft');
export const saveQaDraft: Route<{ key: string; companyId: string; subject: string; cats: QaCategory[] }, { ok: true }> = route(
  'POST',
  '/api/qa-draft',
);

const bullet = /^[•▪●‣⁃*-]/;
const closed = /[.!,]$/;
/** As mail programs write bold words in plain text. */
const bold = /(?<!\w)\*(\S(?:[^*]*\S)?)\*(?!\w)/g;
const longestHeading = 70;
/** "We have a few questions:" leads to them and heads none: an answer that repeats it reads oddly. */
const leads = new RegExp(
  rawLines`
    (?<!\p{L})(?:questions?|following|fragen|rückfragen|folgendes|preguntas|domande|vragen|frågor|spørgsmål|spørsmål)\P{L}*$|
    ^(?:we|i|please|could|can|here|wir|ich|bitte|hier|nous|je|voici)\s
  `,
  'iu',
);
const headingIn = (line: string): string => (/^\p{Ll}/u.test(line) || leads.test(line) ? '' : line);
const numbered = /^\(?\d{1,3}(?:\.\d{1,3})*[.)](?=\s|\D)\s*/;

/** Without its bullet or its number; digits that belong to the question stay. */
function _qaStrip(line: string): string {
  return line
    .replace(/^[\s\u00a0•▪●‣⁃*-]+/, '')
    .replace(numbered, '')
    .trim();
}

/** The questions of a text under its headings. Of a highlighted passage every line is one, unless it ends with a colon. */
export function extractQuestions(text: string, isSelection: boolean): { cat: string; qs: string[] }[] {
  const found: { cat: string; qs: string[] }[] = [{ cat: '', qs: [] }];
  for (const written of text.split('\n').map((line) => line.trim().replace(bold, '$1'))) {
    const line = _qaStrip(written);
    if (!line) continue;
    if (bullet.test(written) || line.replace(/https?:\S+/g, '').includes('?')) found.at(-1)!.qs.push(line);
    else if (isSelection && line.endsWith(':')) found.push({ cat: headingIn(line.slice(0, -1).trim()), qs: [] });
    else if (isSelection) found.at(-1)!.qs.push(line);
    else if (line.length < longestHeading && !closed.test(line)) found.push({ cat: headingIn(line), qs: [] });
  }
  return found.filter(({ qs }) => qs.length);
}
