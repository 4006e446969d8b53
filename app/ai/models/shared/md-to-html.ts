const accent = 'color:#7c3aed';
const heading = (size: number, above: number, below: number, weight: number): string =>
  `font-size:${size}px;font-weight:${weight};margin:${above}px 0 ${below}px`;
const headings = [
  { tag: 'h2', style: `${heading(16, 16, 8, 800)};${accent}` },
  { tag: 'h2', style: `${heading(15, 16, 7, 800)};${accent};letter-spacing:-0.01em` },
  { tag: 'h3', style: `${heading(12.5, 14, 3, 700)};letter-spacing:-0.01em` },
];

function inline(text: string): string {
  const link = (_: string, words: string, target: string): string =>
    `<a href="${target.replaceAll('"', '&quot;').replaceAll('*', '%2A')}" style="${accent};text-decoration:underline">${words}</a>`;
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replace(/\[([^[\]]+)\]\(((?:https?:\/\/|mailto:)[^\s)]+)\)/gi, link)
    .replace(/\*\*(.+?)\*\*/g, '<strong>$1</strong>')
    .replace(/(?<!\*)\*([^*]+)\*(?!\*)/g, '<em>$1</em>');
}

function block(line: string): string {
  const [, marks = '', title = ''] = /^(#{1,3}) (.*)/.exec(line) ?? [];
  const level = headings[marks.length - 1];
  if (level) return `<${level.tag} style="${level.style}">${inline(title)}</${level.tag}>`;
  if (/^[-*] /.test(line)) return `<li style="font-size:13px;line-height:1.55;margin:4px 0">${inline(line.slice(2))}</li>`;
  return line ? `<p style="font-size:13px;line-height:1.62;margin:7px 0">${inline(line)}</p>` : '\n';
}

/** An AI's report as HTML. Styles stand inline, since mail drops style sheets; plain text has no colour, and reads on any ground. */
export function _mdToHtml(markdown: string): string {
  const blocks = markdown.split('\n').map((line) => block(line.trim()));
  return blocks.join('').replace(/(?:<li .*?<\/li>)+/g, '<ul style="margin:6px 0 12px;padding-left:18px;list-style:disc">$&</ul>');
}
