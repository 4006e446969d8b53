export interface TextPiece {
  text: string;
  /** Where it leads, for a web address. */
  address?: string;
}

/** A token such as `{{First Name}}` in an address may hold blanks. Chinese and Japanese marks follow one without a blank. */
const webAddress = /(\b(?:https?:\/\/|www\.(?=[^\s"<>.]+\.))(?:\{\{[^{}\n]*\}\}|[^\s"<>“”„«»\u3000-\u303f\uff01-\uff1f])+)/i;
/** The marks that end a sentence or a bracket, and no address. */
const closingMarks = /(?<![!'’),.:;?\]])[!'’),.:;?\]]+$/;

/** A text in pieces, its web addresses apart from what stands around them. */
export function linksIn(text: string): TextPiece[] {
  return text.split(webAddress).flatMap((piece, at) => (at % 2 ? withoutMarks(piece) : piece ? [{ text: piece }] : []));
}

function withoutMarks(found: string): TextPiece[] {
  const marks = found.search(closingMarks);
  // "…/Pier_(harbor)" has a bracket of its own.
  const isOpen = found[marks] === ')' && found.lastIndexOf('(', marks) > found.lastIndexOf(')', marks - 1);
  const end = marks < 0 ? found.length : marks + Number(isOpen);
  const text = found.slice(0, end);
  const link = { text, address: /^www\./i.test(text) ? `https://${text}` : text };
  return end < found.length ? [link, { text: found.slice(end) }] : [link];
}
