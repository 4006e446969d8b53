/** The short mails about a guest's own registration, as the service and the app send them. */
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { hex, legible } from '#core/shared/colour.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { _evRichText, plainText } from './rich-text.ts';

export interface Notice {
  subject: string;
  html: string;
  text: string;
}
export interface NoticeParts {
  accent?: string | undefined;
  /** Above the event's name. */
  eyebrow: string;
  title: string;
  /** The guest's; they are greeted by their first name. */
  name?: string | undefined;
  /** Paragraphs; the muted ones say when and where, or explain. The host's own words may be rich ones. */
  lines: { text: string; muted?: boolean; link?: string; rich?: boolean }[];
  /** In small letters under the rest. */
  foot?: string | undefined;
}

/** What somebody on the waiting list is told; their host may have put them there while seats were free. */
export function waitingWords(position: number, full: boolean): string {
  return `${full ? 'The event is full, and you' : 'You'} are number ${position} on the waiting list. We write to you as soon as a seat is yours.`;
}

const ink = '#0e1729';

function paragraph({ text, muted, link, rich }: NoticeParts['lines'][number]): string {
  if (rich) return _evRichText(text, 15);
  const words = xmlText(text).replaceAll('\n', '<br>');
  return `<p style="margin:0 0 14px${muted ? ';color:#5b6475' : ''}">${link ? `<a href="${xmlText(link)}">${words}</a>` : words}</p>`;
}

export function noticeBody({ accent = '', eyebrow, title, name = '', lines, foot }: NoticeParts): Pick<Notice, 'html' | 'text'> {
  const colour = hex(accent) || '#4f46e5';
  const first = firstNameOf(name);
  const all: NoticeParts['lines'] = [...(first ? [{ text: `Hi ${first},` }] : []), ...lines];
  // In one line: what is sent from the queue has its line breaks shown.
  const html = [
    `<div style="max-width:520px;margin:0 auto;font:15px/1.5 'Helvetica Neue',Arial,sans-serif;color:${ink}">`,
    `<div style="height:4px;background:${colour}"></div>`,
    `<div style="margin:20px 0 4px;font-size:12px;font-weight:bold;color:${legible(colour, ink, '#ffffff')}">${xmlText(eyebrow)}</div>`,
    `<h1 style="margin:0 0 16px;font-size:22px;line-height:1.3">${xmlText(title)}</h1>`,
    ...all.map(paragraph),
    foot ? `<p style="margin:20px 0 0;font-size:12px;color:#5b6475">${xmlText(foot)}</p>` : '',
    '</div>',
  ].join('');
  return { html, text: all.map(({ text, link, rich }) => (link ? `${text}: ${link}` : rich ? plainText(text) : text)).join('\n\n') };
}

export interface CancelMail {
  /** The event's name. */
  title?: string | undefined;
  name?: string | undefined;
  accent?: string | undefined;
  /** The event's day and time. */
  when?: string | undefined;
  /** A calendar file goes with it. */
  ics?: boolean;
  /** Answers reach somebody. */
  replyTo?: boolean;
}
export function cancelMail({ title = '', name, accent, when, ics, replyTo }: CancelMail): Notice {
  const event = title || 'the event';
  const told = (what: string): string =>
    `Your registration for ${what} has been cancelled, and you will not receive any more reminders for it.`;
  const more = [
    ...(when ? [{ text: when, muted: true }] : []),
    ...(ics ? [{ text: 'The attached update takes it off your calendar.', muted: true }] : []),
  ];
  const body = (what: string): Pick<Notice, 'html' | 'text'> =>
    noticeBody({
      accent,
      eyebrow: 'Registration cancelled',
      title: event,
      name,
      lines: [{ text: told(what) }, ...more],
      foot: replyTo ? 'Questions? Reply to this email.' : undefined,
    });
  return { subject: `Your registration has been cancelled — ${event}`, html: body('this event').html, text: body(event).text };
}
