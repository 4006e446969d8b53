import { rawLines } from '#core/shared/raw-lines.ts';

/** Titles, initials and the like, whose point ends nothing. */
const title = String.raw`\p{Lu}|[Dd]r|[Mm]rs?|[Mm]s|[Pp]rof|[Ss]t|approx|ca|vs|e\.g|i\.e`;
/** A sentence may end with one of these: it does where the next word is written large. */
const short = String.raw`[Cc]o|[Cc]orp|[Ii]nc|[Ll]td|[ap]\.m`;

/** These go on with a number: "No. 4", "Jan. 10". */
const numbered = '[Nn][or]|Jan|Feb|Mar|Apr|Jun|Jul|Aug|Sept?|Oct|Nov|Dec';

/** Stands in a pattern before the mark that ends a sentence: no point of "Dr. Weber", "J. Keller" or "Holt & Co. want three" does. */
export const endsHere: string = rawLines`
  (?<!
    (?<![\p{L}\p{M}])(?:
      ${title}|(?:${short})(?=\.\s+(?:\p{Ll}|KG\b|(?:Mon|Tues|Wednes|Thurs|Fri|Satur|Sun)day\b|[ECMP][SD]?T\b))|
      (?:${numbered})(?=\.\s*\d)
    )
  )
`;

const sentenceEnd = new RegExp(String.raw`(?<=${endsHere}[.!?;])\s+|\n+`, 'u');

/** The sentences of a note, each with its mark. */
export function sentencesOf(text: string): string[] {
  return text.split(sentenceEnd);
}

/** "Met w/ Dana" is "Met with Dana". */
export function spelledOut(text: string): string {
  return text.replace(/(?<![\p{L}\p{N}])w\/(?!o\b)\s?/giu, 'with ');
}

/** A note without the lines that a pasted mail quotes: what was promised there was promised before, and by anybody. */
export function unquoted(text: string): string {
  return text.replace(/^[ \t]*>.*\n?/gm, '');
}
