// The light formatting of a zone's texts, as HTML. Everything that was written is escaped.
import { xmlText } from '#core/shared/xml-text.ts';

/** One pass finds each mark, so that no rule ever reads what another one wrote. */
const marks = new RegExp(
  [
    /`(?<code>[^`\n]+)`/,
    /\*\*(?<bold>[^*\n]+)\*\*/,
    /(?<=^|[\s(])\*(?<italic>[^*\n]+)\*(?=[\s).,;:!?]|$)/,
    /\[(?<label>[^\]\n]{1,300})\]\((?:#(?<jump>[^)\n]{0,200})|(?<address>(?:https?:\/\/|mailto:)[^\s)"]{1,2000}))\)/,
    /(?<=^|\s)(?<bare>https?:\/\/[^\s<"]+)/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'g',
);

function webLink(address: string, label: string): string {
  return `<a href="${xmlText(address)}" target="_blank" rel="noopener noreferrer">${label}</a>`;
}

function marked({ 0: whole, groups = {} }: RegExpExecArray): string {
  const { code, bold, italic, label = '', jump, address, bare } = groups;
  if (code) return `<code>${xmlText(code)}</code>`;
  if (bold) return `<strong>${inline(bold)}</strong>`;
  if (italic) return `<em>${inline(italic)}</em>`;
  if (address) return webLink(address, /https?:/.test(label) ? xmlText(label) : inline(label));
  if (bare) return webLink(bare, xmlText(bare));
  const target = jump?.replace(/["']/g, '').trim();
  return target
    ? `<a class="zjump" href="#" data-zjump="${xmlText(target)}" onclick="return zGo(this)">${inline(label)}</a>`
    : xmlText(whole);
}

function inline(text: string): string {
  let written = '';
  let from = 0;
  for (const mark of text.matchAll(marks)) {
    written += xmlText(text.slice(from, mark.index)) + marked(mark);
    from = mark.index + mark[0].length;
  }
  return written + xmlText(text.slice(from));
}

export function zoneMarkdown(text: string): string {
  let written = '';
  /** The lists that are open, each with an open item; or the paragraph or quote that is. */
  const lists: string[] = [];
  let run = '';

  function close(keptLists: number = 0): void {
    if (run) written += `</${run}>`;
    run = '';
    while (lists.length > keptLists) written += `</li></${lists.pop()}>`;
  }
  function addLine(tag: string, line: string): void {
    const goesOn = run === tag;
    if (!goesOn) close();
    written += (goesOn ? '<br>' : `<${tag}>`) + inline(line);
    run = tag;
  }
  function addItem(indent: string, tag: string, line: string): void {
    const depth = Math.min(Math.floor(indent.replaceAll('\t', '  ').length / 2), lists.length);
    close(lists[depth] === tag ? depth + 1 : depth);
    written += `${lists[depth] ? '</li>' : `<${tag}>`}<li>${inline(line)}`;
    lists[depth] = tag;
  }
  function addAlone(markup: string): void {
    close();
    written += markup;
  }

  for (const line of text.split(/\r\n?|\n/)) {
    const [, hashes, heading = ''] = /^(#{1,3})\s+(\S.*)/.exec(line) ?? [];
    const [, indent = '', bullet, item] = /^(\s*)(?:([-*])|\d+[.)])\s+(\S.*)/.exec(line) ?? [];
    if (!line.trim()) close();
    else if (hashes) addAlone(`<h${hashes.length + 2}>${inline(heading)}</h${hashes.length + 2}>`);
    else if (/^(?:-{3,}|_{3,}|\*{3,})\s*$/.test(line)) addAlone('<hr>');
    else if (line.startsWith('>')) addLine('blockquote', line.replace(/^> ?/, ''));
    else if (item) addItem(indent, bullet ? 'ul' : 'ol', item);
    else addLine('p', line);
  }
  close();
  return `<div class="md">${written}</div>`;
}
