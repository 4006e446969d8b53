// The light formatting of a zone's texts, as HTML. Everything that was written is escaped.
import { xmlText as _mdEsc } from '#core/shared/xml-text.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';

const month = 'januar|jänner|februar|märz|marts|mars|april|mai|maj|juni|juli|august|september|oktober|november|dezember|desember|december';
/** The number of a list's item. "24. Dezember" and "12. 5. 2027" are days, and "3. Quartal" a part of the year: none may lose its number. */
export const itemNumber: RegExp = new RegExp(
  String.raw`\d+[.)]\s+(?!\s|(?:${month}|quartal|halbjahr|kw)(?!\p{L})|\d{1,2}\.(?!\d|\s*(?:${month})))`,
  'iu',
);
const listItem = new RegExp(String.raw`^(\s*)(?:([-*])\s+|${itemNumber.source})(\S.*)`, 'iu');

/** One pass finds each mark, so that no rule ever reads what another one wrote. The text is escaped already. */
const marks = new RegExp(
  [
    /`(?<code>[^`\n]+)`/,
    /\*\*(?<bold>(?:[^*\n]|\*[^*\n]+\*)+)\*\*/,
    /(?<=^|[\s(])\*(?<italic>(?!\s)(?:[^*\n]|\*\*[^*\n]+\*\*)+(?<!\s))\*(?=[\s).,;:!?]|$)/,
    /\[(?<label>[^\]\n]{1,300})\]\((?:#(?<jump>[^)\n]{0,200})|(?<address>(?:https?:\/\/|mailto:|(?=[^\s/:)]+\.[^\s/:.)]{2}))(?:\((?:(?!&quot;)[^\s()])*\)|(?!&quot;)[^\s)]){1,2000}))\)/,
    /(?<=^|\s)(?<bare>https?:\/\/(?:(?!&lt;|&quot;)\S)+)/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'g',
);

function webLink(address: string, label: string): string {
  return `<a href="${address}" target="_blank" rel="noopener noreferrer">${label}</a>`;
}

/** An address in a sentence, without the sentence's own punctuation; a bracket stays where one is opened in it. */
function bareLink(text: string): string {
  const [ending = ''] = (text.includes('(') ? /(?<!&(?:amp|#39))[.,;:!?]+$/ : /(?<!&(?:amp|#39))[.,;:!?)]+$/).exec(text) ?? [];
  const address = text.slice(0, text.length - ending.length);
  return webLink(address, address) + ending;
}

/** A text, escaped already, whose addresses can be followed. */
export const linkedText = (text: string): string =>
  text.replace(/(?<=^|[\s(])https?:\/\/(?:(?!&lt;|&quot;)\S)+/g, (found) => bareLink(found));

/** The marks within one line. A line that goes on from another is not the start of a text, where an address becomes a link. */
export function _mdInlineApp(text: string, goesOn: boolean = false): string {
  return text.replace(marks, (whole, ...found) => {
    const at = found.at(-3) as number;
    const { code, bold, italic, label = '', jump, address, bare } = found.at(-1) as Record<string, string | undefined>;
    if (code) return `<code>${code}</code>`;
    if (bold) return `<strong>${_mdInlineApp(bold)}</strong>`;
    if (italic) return `<em>${_mdInlineApp(italic)}</em>`;
    if (bare) return goesOn && at === 0 ? whole : bareLink(bare);
    // A link within a link would end the outer one.
    const words = /https?:/.test(label) ? label : _mdInlineApp(label);
    if (address) return webLink(wholeAddress(address), words);
    const target = jump?.replace(/&quot;|&#39;|['"]/g, '').trim();
    return target ? `<a class="zjump" href="#" data-zjump="${target}" onclick="return zGo(this)">${words}</a>` : whole;
  });
}

/** The tab that a jump link leads to: the one of that name, else one that begins with it or holds it. The link has lost its quotes, and a word processor writes others. */
export function tabNamed<Tab extends { label: string }>(tabs: readonly Tab[], target: string): Tab | undefined {
  const plain = (text: string): string =>
    text
      .replace(/["'“”‘’]/g, '')
      .replace(/\s+/g, ' ')
      .trim()
      .toLowerCase();
  const wanted = plain(target);
  const find = (fits: (label: string) => boolean): Tab | undefined => tabs.find(({ label }) => fits(plain(label)));
  if (!wanted) return undefined;
  return find((label) => label === wanted) ?? find((label) => label.startsWith(wanted)) ?? find((label) => label.includes(wanted));
}

export function _mdHtmlApp(text: string): string {
  let written = '';
  /** The lists that are open, each with an open item; or the paragraph or quote that is. */
  const lists: string[] = [];
  let run = '';
  let margin = 0;

  function close(keptLists: number = 0): void {
    if (run) written += `</${run}>`;
    run = '';
    while (lists.length > keptLists) written += `</li></${lists.pop()}>`;
  }
  function addLine(tag: string, line: string): void {
    const goesOn = run === tag;
    if (!goesOn) close();
    written += (goesOn ? '<br>' : `<${tag}>`) + _mdInlineApp(_mdEsc(line), goesOn);
    run = tag;
  }
  function addItem(indent: string, number: number | undefined, line: string): void {
    const tag = number === undefined ? 'ul' : 'ol';
    const columns = indent.replaceAll('\t', '  ').length;
    // A list may stand indented as a whole.
    if (!lists.length) margin = columns;
    const depth = Math.min(Math.max(0, Math.floor((columns - margin) / 2)), lists.length);
    close(lists[depth] === tag ? depth + 1 : depth);
    // A text or a blank line between the steps of a plan doesn't begin them anew.
    const start = (number ?? 1) === 1 ? '' : ` start="${number}"`;
    written += `${lists[depth] ? '</li>' : `<${tag}${start}>`}<li>${_mdInlineApp(_mdEsc(line))}`;
    lists[depth] = tag;
  }
  function addAlone(markup: string): void {
    close();
    written += markup;
  }

  for (const line of text.split(/\r?\n/).map((one) => one.trimEnd())) {
    const [, hashes, heading = ''] = /^(#{1,3})\s+(\S.*)/.exec(line) ?? [];
    const [, indent = '', bullet, item] = listItem.exec(line) ?? [];
    if (!line.trim()) close();
    else if (hashes) addAlone(`<h${hashes.length + 2}>${_mdInlineApp(_mdEsc(heading))}</h${hashes.length + 2}>`);
    else if (/^(?:-{3,}|_{3,}|\*{3,})$/.test(line)) addAlone('<hr>');
    else if (line.startsWith('>')) addLine('blockquote', line.replace(/^> ?/, ''));
    else if (item) addItem(indent, bullet ? undefined : Number.parseInt(line.trim(), 10), item);
    else addLine('p', line);
  }
  close();
  return `<div class="md">${written}</div>`;
}

/** The text as it reads in a plain mail or file. */
export function withoutMarks(text: string): string {
  return text.replace(/^#{1,3}\s+/gm, '').replace(marks, (...found) => {
    const { code, bold, italic, label, address, bare } = found.at(-1) as Record<string, string | undefined>;
    const words = code ?? bare ?? withoutMarks(bold ?? italic ?? label ?? '');
    return address ? `${words} (${address})` : words;
  });
}

/** The words alone, for the few lines of a text that stand elsewhere: no marks, and no addresses behind the links. */
export function wordsOnly(text: string): string {
  return text
    .replace(/^(?:(?:-{3,}|_{3,}|\*{3,})\s*$|#{1,3}\s+|>\s?)/gm, '')
    .replace(marks, (...found) => {
      const { code, bold, italic, label, bare } = found.at(-1) as Record<string, string | undefined>;
      return code ?? bare ?? wordsOnly(bold ?? italic ?? label ?? '');
    })
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
