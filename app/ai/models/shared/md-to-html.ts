import { mdToHtml, type TagStyles } from './markdown.ts';

const accent = 'color:#7c3aed';
const heading = (size: number, above: number, below: number, weight: number): string =>
  `font-size:${size}px;font-weight:${weight};margin:${above}px 0 ${below}px`;
const cell = 'font-size:13px;padding:4px 12px 4px 0;text-align:left';

const styles: TagStyles = {
  h1: `${heading(16, 16, 8, 800)};${accent}`,
  h2: `${heading(15, 16, 7, 800)};${accent};letter-spacing:-0.01em`,
  h3: `${heading(12.5, 14, 3, 700)};letter-spacing:-0.01em`,
  p: 'font-size:13px;line-height:1.62;margin:7px 0',
  ul: 'margin:6px 0 12px;padding-left:18px;list-style:disc',
  ol: 'margin:6px 0 12px;padding-left:18px;list-style:decimal',
  li: 'font-size:13px;line-height:1.55;margin:4px 0',
  a: `${accent};text-decoration:underline`,
  th: cell,
  td: cell,
};

/** An AI's report as HTML. Styles stand inline, since mail drops style sheets; plain text has no colour, and reads on any ground. */
export function _mdToHtml(markdown: string): string {
  return mdToHtml(markdown, styles);
}
