/** One tag or text of an XML document, as a program wrote it. */
export interface Piece {
  /** The tag's name without its prefix; empty for a text. */
  name: string;
  closes: boolean;
  attributes: { readonly [name: string]: string };
  text: string;
  /** Where it stands in the document; an empty tag's open and close stand in the same place. */
  start: number;
  end: number;
}

const pieces = /<(\/?)(?:\w+:)?([\w.-]+)((?:\s+[\w:.-]+\s*=\s*(?:"[^"]*"|'[^']*'))*)\s*(\/?)>|([^<]+)/g;

/** Reads the parts of office files: well-formed, without entities of their own. An empty tag comes as open and close. */
export function* readXml(xml: string): Generator<Piece> {
  for (const found of xml.matchAll(pieces)) {
    const [whole, closing, name = '', attributes = '', empty, text] = found;
    const place = { start: found.index, end: found.index + whole.length };
    if (text !== undefined) yield { name: '', closes: false, attributes: {}, text: unescape(text), ...place };
    else yield { name, closes: closing === '/', attributes: closing ? {} : attributesOf(attributes), text: '', ...place };
    if (empty) yield { name, closes: true, attributes: {}, text: '', ...place };
  }
}

function attributesOf(text: string): Piece['attributes'] {
  return Object.fromEntries(
    [...text.matchAll(/([\w:.-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g)].map(([, name, double, single]) => [
      name,
      unescape(double ?? single ?? ''),
    ]),
  );
}

const marks: { readonly [name: string]: string } = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

function unescape(text: string): string {
  if (!text.includes('&')) return text;
  return text.replace(/&(?:#x([0-9a-f]+)|#(\d+)|(\w+));/gi, (written, hex?: string, decimal?: string, name?: string) =>
    name ? (marks[name] ?? written) : String.fromCodePoint(hex ? parseInt(hex, 16) : Number(decimal)),
  );
}
