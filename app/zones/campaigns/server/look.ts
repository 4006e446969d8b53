// One layout for all mails of a series. It takes plain text for every field, and knows no other than inline styles.
import { readableOn } from '#core/shared/colour.ts';
import { phrase } from '#core/shared/phrase.ts';

export interface MailContent {
  /** The zone's colour. */
  accent?: string;
  logoUrl?: string;
  theirLogoUrl?: string;
  senderName?: string;
  senderCompany?: string;
  theirCompany?: string;
  /** The preview line after the subject. */
  preheader?: string;
  eyebrow?: string;
  headline?: string;
  intro?: string;
  /** The things on the zone; `url` leads to one of them. */
  tiles?: { title: string; text?: string; tag?: string; url?: string }[];
  examples?: { label?: string; headline?: string; blurb?: string; industry?: string; url?: string }[];
  /** The questions that a price needs answered. */
  fields?: string[];
  list?: { title: string; rows: string[] };
  button?: { label: string; url: string };
  closing?: string;
  zoneUrl?: string;
}

const colours = {
  ink: '#0e1729',
  body: '#33415c',
  soft: '#54617a',
  muted: '#8593ab',
  line: '#e3e8f2',
  wash: '#f4f6fb',
  tile: '#f8fafd',
} as const;
const fonts = '-apple-system,BlinkMacSystemFont,Segoe UI,Roboto,Helvetica,Arial,sans-serif';

export function hex(colour: unknown): string {
  return typeof colour === 'string' && /^#[0-9a-f]{6}$/i.test(colour) ? colour : '#2f5bea';
}
const marks: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
const e = (text: unknown): string => String(text ?? '').replace(/[&<>"]/g, (mark) => marks[mark]!);
/** A mail program shows no other picture. */
const picture = (url: unknown): string => (typeof url === 'string' && /^https:\/\/[^\s"'<>]+$/i.test(url) ? url : '');
const webLink = (url: unknown): string => (typeof url === 'string' && /^https?:\/\/[^\s"'<>]+$/i.test(url) ? url : '');

const white = '#ffffff';
const open = 'role="presentation" cellpadding="0" cellspacing="0" border="0"';
const words = (text: unknown, colour: string, size: number, more = ''): string =>
  `<div style="font:${size}px/1.55 ${fonts};color:${colour};${more}">${e(text).replaceAll('\n', '<br>')}</div>`;
const paragraph = (text: string | undefined): string => (text ? words(text, colours.body, 15, 'margin:0 0 18px') : '');
const heading = (text: string): string =>
  words(text, colours.muted, 11, 'font-weight:700;letter-spacing:.08em;text-transform:uppercase;margin:18px 0 10px');

function link(label: string, url: string, colour: string): string {
  return `<a href="${e(url)}" style="color:${colour};font-weight:700;text-decoration:none">${e(label)} &rarr;</a>`;
}

function card(inner: string): string {
  const style = `background:${colours.tile};border:1px solid ${colours.line};border-radius:12px;padding:16px 18px;font-family:${fonts}`;
  return `<table ${open} width="100%" style="width:100%;margin:0 0 12px"><tr><td style="${style}">${inner}</td></tr></table>`;
}

function header({ accent, logoUrl, theirLogoUrl, senderCompany, senderName, theirCompany }: MailContent): string {
  const logo = (url: string, label: string): string =>
    url
      ? `<img src="${e(url)}" alt="${e(label)}" height="28" style="display:block;height:28px;border:0">`
      : `<span style="font:700 15px/1.4 ${fonts};color:${readableOn(hex(accent), white)}">${e(label)}</span>`;
  const [own, theirs] = [logo(picture(logoUrl), senderCompany || senderName || ''), picture(theirLogoUrl)];
  const right = theirs ? `<td align="right">${logo(theirs, theirCompany ?? '')}</td>` : '';
  return `<tr><td style="background:${hex(accent)};padding:18px 28px;border-radius:14px 14px 0 0"><table ${open} width="100%" style="width:100%"><tr><td>${own}</td>${right}</tr></table></td></tr>`;
}

function body(content: MailContent): string {
  const { accent, eyebrow, headline, intro, tiles = [], examples = [], fields = [], list, button, closing, zoneUrl = '' } = content;
  const [ground, zone] = [hex(accent), webLink(zoneUrl)];
  // Words in a light colour can't be read on the white of the mail.
  const colour = readableOn(white, ground);
  const tile = ({ title, text, tag, url }: (typeof tiles)[number]): string =>
    card(
      (tag ? words(tag, colour, 11, 'font-weight:700;letter-spacing:.06em;text-transform:uppercase;margin:0 0 4px') : '') +
        words(title, colours.ink, 16, 'font-weight:700') +
        (text ? words(text, colours.soft, 14, 'margin:4px 0 8px') : '') +
        (zone ? `<div style="font:14px/1.5 ${fonts}">${link('See it on your zone', webLink(url) || zone, colour)}</div>` : ''),
    );
  const example = ({ label, headline: title, blurb, industry, url }: (typeof examples)[number]): string =>
    card(
      words([label, industry].filter(Boolean).join(' · '), colours.muted, 12, 'margin:0 0 4px') +
        words(title || label, colours.ink, 16, 'font-weight:700') +
        (blurb ? words(blurb, colours.soft, 14, 'margin:4px 0 0') : '') +
        (webLink(url) ? `<div style="font:14px/1.5 ${fonts};margin:8px 0 0">${link('Read more', webLink(url), colour)}</div>` : ''),
    );
  const rows = (entries: readonly string[]): string =>
    `<table ${open} width="100%" style="width:100%;margin:0 0 12px">${entries
      .map(
        (entry) =>
          `<tr><td width="18" valign="top" style="width:18px;padding:5px 0;font:15px/1.5 ${fonts};color:${colour}">&bull;</td><td style="padding:5px 0;font:15px/1.5 ${fonts};color:${colours.body}">${e(entry)}</td></tr>`,
      )
      .join('')}</table>`;
  const press = button && webLink(button.url);
  return [
    eyebrow ? words(eyebrow, colour, 12, 'font-weight:700;letter-spacing:.06em;text-transform:uppercase;margin:0 0 8px') : '',
    headline ? words(headline, colours.ink, 24, 'font-weight:700;line-height:1.25;margin:0 0 12px') : '',
    paragraph(intro),
    list?.rows.length ? heading(list.title) + rows(list.rows) : '',
    tiles.map(tile).join(''),
    examples.length ? heading('Who has done it') + examples.map(example).join('') : '',
    fields.length ? heading('What the price depends on') + rows(fields) : '',
    press
      ? `<table ${open} style="margin:14px 0 22px"><tr><td bgcolor="${ground}" style="background:${ground};border-radius:10px"><a href="${e(press)}" style="display:inline-block;padding:12px 22px;font:700 15px/1.2 ${fonts};color:${readableOn(ground, white)};text-decoration:none">${e(button.label)}</a></td></tr></table>`
      : '',
    paragraph(closing),
  ].join('');
}

function signature({ senderName, senderCompany }: MailContent): string {
  return words(senderName, colours.ink, 15, 'font-weight:700') + (senderCompany ? words(senderCompany, colours.muted, 13) : '');
}

function plainText(content: MailContent): string {
  const { headline, intro, tiles = [], examples = [], fields = [], list, button, closing, senderName, senderCompany } = content;
  const titled = (title: string, entries: string[]): string =>
    entries.length ? [title, ...entries.map((one) => `- ${one}`)].join('\n') : '';
  const parts = [
    headline,
    intro,
    titled(list?.title ?? '', list?.rows ?? []),
    titled(
      'On your zone',
      tiles.map(({ title, text }) => title + phrase(': ', text)),
    ),
    titled(
      'Who has done it',
      examples.map(({ label, headline: title, blurb }) => [label, title, blurb].filter(Boolean).join(' - ')),
    ),
    titled('What the price depends on', fields),
    button && `${button.label}: ${button.url}`,
    closing,
    [senderName, senderCompany].filter(Boolean).join('\n'),
  ];
  return parts.filter(Boolean).join('\n\n');
}

export function mail(content: MailContent): { html: string; text: string } {
  const hidden = 'display:none;max-height:0;overflow:hidden;font-size:1px;line-height:1px;color:#ffffff';
  const html = [
    `<div style="${hidden}">${e(content.preheader)}</div>`,
    `<table ${open} width="100%" bgcolor="${colours.wash}" style="width:100%;background:${colours.wash}"><tr><td align="center" style="padding:24px 12px">`,
    `<table ${open} width="600" style="width:100%;max-width:600px;background:#ffffff;border:1px solid ${colours.line};border-radius:14px">`,
    header(content),
    `<tr><td style="padding:28px">${body(content)}${signature(content)}</td></tr>`,
    '</table></td></tr></table>',
  ].join('');
  return { html, text: plainText(content) };
}
