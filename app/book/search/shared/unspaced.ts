// Scripts that put no blanks between their words, or few. A search has to find a word wherever it stands in them.
const letter = String.raw`[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Hangul}\p{scx=Thai}\p{scx=Lao}\p{scx=Khmer}\p{scx=Myanmar}]`;
const [some, edge] = [new RegExp(letter, 'u'), new RegExp(`(?=${letter})|(?<=${letter})`, 'gu')];
/** Parts letters, and is seen by nobody. */
const mark = '\u200b';

export const isUnspaced = (text: string): boolean => some.test(text);

/** Each letter of such a script as a word of its own. */
export const parted = (text: string): string => (isUnspaced(text) ? text.replace(edge, mark) : text);
export const joined = (text: string): string => text.replaceAll(mark, '');

/** A person's name as such scripts write it: in one, and the family's first. */
export const nameInOne = ({ firstName, lastName }: { firstName?: unknown; lastName?: unknown }): string =>
  `${lastName ?? ''}${firstName ?? ''}`;
