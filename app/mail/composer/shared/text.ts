import { linksIn } from '#core/shared/links-in.ts';

const marks: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };

export const escapeText = (text: string): string => text.replace(/[&<>]/g, (mark) => marks[mark] ?? mark);

/** Some words as HTML; their web addresses can be followed, for not every mail program makes links of them. */
export const linkedWords = (words: string): string =>
  linksIn(words)
    .map(({ text, address }) => (address ? `<a href="${escapeText(address)}">${escapeText(text)}</a>` : escapeText(text)))
    .join('');

/** Typed text as HTML that reads the same. */
export const _inboxTextToHtml = (text: string): string => linkedWords(text).replace(/\r?\n/g, '<br>');

const linkTo = (address: string, label: string): string =>
  `<a href="${address}" target="_blank" rel="noopener" style="color:var(--accent);text-decoration:underline;text-underline-offset:2px">${label}</a>`;
const codeLook = 'font-family:var(--mono);font-size:.9em;background:var(--surface2);padding:1px 4px;border-radius:3px';

/** One line of a chat answer: bold, italic, code and links. */
export function _mdInline(text: string): string {
  return escapeText(text)
    .replace(/\*\*(.+?)\*\*/g, '<strong>$1</strong>')
    .replace(/\*([^*]+)\*/g, '<em>$1</em>')
    .replace(/`([^`]+)`/g, `<code style="${codeLook}">$1</code>`)
    .replace(
      /\[([^\]]+)\]\((https?:\/\/[^)\s"<>]+)\)|(?<=^|[\s>])https?:\/\/[^\s"<>]+/g,
      (bare, label: string | undefined, address: string | undefined) => linkTo(address ?? bare, label ?? bare),
    );
}

/** An address as it was typed into a link field, made one that a mail program can follow. */
export function completeAddress(typed: string): string {
  if (/^[^\s"/:?@{}]+@[^\s"/:?@{}]+\.[^\s"/:?@{}]+$/.test(typed)) return `mailto:${typed}`;
  const isWhole = typed.includes('://') || /^(mailto:|tel:|\{\{)/i.test(typed);
  return (isWhole ? typed : `https://${typed}`).replaceAll('"', '%22');
}

export interface MailtoLink {
  to: string;
  cc: string;
  subject: string;
  body: string;
  /** The further addresses that the link names. */
  extra: string[];
}

function decoded(value: string): string {
  const spaced = value.replaceAll('+', ' ');
  try {
    return decodeURIComponent(spaced);
  } catch {
    return spaced;
  }
}

/** Reads a `mailto:` link. Throws when its address is malformed. */
export function _zvMailtoParse(href: string): MailtoLink {
  const [, addresses = '', query = ''] = /^([^?]*)\??([^]*)$/.exec(href.slice('mailto:'.length)) ?? [];
  const [to = '', ...more] = decodeURIComponent(addresses)
    .split(',')
    .map((piece) => piece.trim());
  const link: MailtoLink = { to, cc: '', subject: '', body: '', extra: more.filter(Boolean) };
  for (const piece of query.split('&')) {
    const [, key, value = ''] = /^(subject|body|cc)=([^]*)$/i.exec(piece) ?? [];
    const field = key?.toLowerCase() as 'subject' | 'body' | 'cc' | undefined;
    // "ann+crm@…" is an address.
    if (field) link[field] = decoded(field === 'cc' ? value.replaceAll('+', '%2B') : value);
  }
  return link;
}
