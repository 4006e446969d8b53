export type Params = { readonly [key: string]: string | undefined };
export interface Line {
  name: string;
  params: Params;
  value: string;
}

export const unquoted = (text: string): string => text.replace(/^"|"$/g, '');

/** Within double quotes a colon or a semicolon is text. */
export function parseLine(line: string): Line {
  const pieces: string[] = [];
  let [from, at, isQuoted] = [0, 0, false];
  for (; at < line.length && (isQuoted || line[at] !== ':'); at++) {
    if (line[at] === '"') isQuoted = !isQuoted;
    if (isQuoted || line[at] !== ';') continue;
    pieces.push(line.slice(from, at));
    from = at + 1;
  }
  const [name = '', ...rest] = [...pieces, line.slice(from, at)];
  return { name: name.toUpperCase(), params: pairsOf(rest), value: line.slice(at + 1) };
}

/** Pieces written `key=value`, by their keys in upper case. */
export function pairsOf(pieces: readonly string[]): Params {
  const pairs: { [key: string]: string } = {};
  for (const piece of pieces) {
    const at = piece.indexOf('=');
    if (at > 0) pairs[piece.slice(0, at).toUpperCase()] = unquoted(piece.slice(at + 1));
  }
  return pairs;
}

export function _icsUnescape(text: string): string {
  return text.replace(/\\([\\;,n])/gi, (_, mark: string) => (/n/i.test(mark) ? '\n' : mark));
}

/** The text of a calendar file. Some programs fold a line in the middle of a letter such as "ü", whose bytes are then joined first. */
export function textOfBytes(bytes: Buffer): string {
  const text = bytes.toString();
  if (!text.includes('\uFFFD')) return text;
  const joined = bytes.toString('latin1').replace(/(?<=[\xC2-\xF4][\x80-\xBF]{0,2})\r?\n[ \t](?=[\x80-\xBF])/g, '');
  return Buffer.from(joined, 'latin1').toString();
}

/** What stands between a BEGIN and its END. */
export interface Block {
  kind: string;
  lines: Line[];
  /** The block that it stands in. */
  within: Block | undefined;
}

/** Old phones write letters with accents as "=C3=A9", and end a line that goes on with "=". */
function withLetters(line: Line): Line {
  if (!/^quoted-printable$/i.test(line.params['ENCODING'] ?? '')) return line;
  const bytes = line.value.replace(/=([\dA-F]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
  return { ...line, value: Buffer.from(bytes, 'latin1').toString().replace(/\r\n/g, '\n') };
}

/** Only such a text goes on behind a "=": a web address may end with one. What was looked for ahead is not tried again, or a long line would take minutes. */
const goingOn = /^(?=[^:\r\n]*quoted-printable)[^:\r\n]*:.*(?:=\r?\n.*)+/gim;

/** The blocks of a calendar at every depth, in the order in which they end. A reminder's lines are not its event's. */
export function* blocksOf(text: string): Generator<Block> {
  let open: Block | undefined;
  const whole = text.replace(goingOn, (lines) => lines.replace(/=\r?\n/g, ''));
  for (const [written] of whole.replace(/\r?\n[ \t]/g, '').matchAll(/[^\r\n]+/g)) {
    const line = withLetters(parseLine(written));
    if (line.name === 'BEGIN') open = { kind: line.value.trim().toUpperCase(), lines: [], within: open };
    else if (line.name !== 'END') open?.lines.push(line);
    else if (open) {
      yield open;
      open = open.within;
    }
  }
}

/** Of several lines of one name the last counts. */
export const lineOf = ({ lines }: Block, wanted: string): Line | undefined => lines.findLast(({ name }) => name === wanted);
export const valueIn = (block: Block, name: string): string => lineOf(block, name)?.value ?? '';
export const textIn = (block: Block, name: string): string => _icsUnescape(valueIn(block, name));
