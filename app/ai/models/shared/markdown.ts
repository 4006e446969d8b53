import MarkdownIt from 'markdown-it';
import { unfenced } from './own-words.ts';

/** Inline styles by tag, for HTML that is read where no style sheet goes along. */
export type TagStyles = { readonly [tag: string]: string };

const parser = new MarkdownIt({ html: false, breaks: true, linkify: true }).disable('image');
// "node.js" and "Q3.pdf" are no addresses.
parser.linkify.set({ fuzzyLink: false, fuzzyEmail: false });
parser.validateLink = (address) => /^(https?:\/\/|mailto:)/i.test(address);

/** Models write a mail link under a name, at times in a second pair of brackets; the reader needs the address. */
function withMailAddresses(markdown: string): string {
  const link = /(\[)?\[[^[\]\n]+\]\(mailto:([^\s()[\]]+)\)(\])?/gi;
  return markdown.replace(link, (_, open = '', target: string, close = '') => {
    const shown = `[${target.split('?')[0]?.replace(/[_*]/g, '\\$&')}](mailto:${target})`;
    return open && close ? shown : open + shown + close;
  });
}

/** Some models put an answer into a fence that says what it is: Markdown, and no code to be shown. */
const withoutFence = (markdown: string): string => (/^\s*```(?:markdown|md)\s/i.test(markdown) ? unfenced(markdown) : markdown);

/** Markdown as HTML. Markup in the text stays text, no picture is loaded, and links lead only to the web or to mail. */
export function mdToHtml(markdown: string | null | undefined, styles: TagStyles = {}): string {
  const blocks = parser.parse(withMailAddresses(withoutFence(markdown ?? '')), {});
  for (const token of blocks.flatMap((block) => [block, ...(block.children ?? [])])) {
    const style = token.nesting >= 0 && styles[token.tag];
    if (style) token.attrSet('style', [style, token.attrGet('style')].filter(Boolean).join(';'));
    if (token.type !== 'link_open') continue;
    token.attrSet('target', '_blank');
    token.attrSet('rel', 'noopener noreferrer');
  }
  return parser.renderer.render(blocks, parser.options, {}).trimEnd();
}
