import { inert } from './dom.ts';

const blocks = /^(p|div|tr|li|h[1-6]|blockquote|table|ul|ol|pre|section|article|header|footer)$/;

/** The plain-text twin of some HTML. Its lines come from the elements, for what is not in the page has no layout. */
export function _zvHtmlToPlain(content: string): string {
  const pieces: string[] = [];
  const endLine = (): void => {
    if (pieces.length && !pieces.at(-1)?.endsWith('\n')) pieces.push('\n');
  };
  const walk = (node: Node): void => {
    if (node.nodeType === Node.TEXT_NODE && node.nodeValue) pieces.push(node.nodeValue.replaceAll('\u00a0', ' '));
    if (node.nodeType !== Node.ELEMENT_NODE) return;
    const tag = (node as Element).localName;
    if (tag === 'br') return void pieces.push('\n');
    if (tag === 'style' || tag === 'script') return;
    if (blocks.test(tag)) endLine();
    node.childNodes.forEach(walk);
    if (tag === 'td' || tag === 'th') pieces.push('\t');
    if (blocks.test(tag)) endLine();
  };
  const body = inert(content);
  // A note that goes out as a bubble is read without the bubble's initials, name and time.
  const note = body.querySelector('[data-zvnote]');
  note?.closest('table')?.replaceWith(note);
  walk(body);
  return pieces
    .join('')
    .split('\n')
    .map((line) => line.trimEnd())
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
