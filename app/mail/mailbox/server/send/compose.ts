import { Readable } from 'node:stream';
import MailComposer from 'nodemailer/lib/mail-composer';
import type MimeNode from 'nodemailer/lib/mime-node';
import type { OutgoingMessage } from '../../shared/outgoing.ts';
import { fromBase64 } from '../files/from-base64.ts';

/** A mail program shows the text, a calendar program takes the other part. */
function altWithCalendar(text: string, { method, text: content }: NonNullable<OutgoingMessage['calendar']>): object {
  const name =
    method
      .slice(0, 20)
      .toUpperCase()
      .replace(/[^A-Z]/g, '') || 'REPLY';
  const contentType = `text/calendar; charset=UTF-8; method=${name}`;
  return { text: text.slice(0, 4000) || ' ', alternatives: [{ contentType, content, contentTransferEncoding: 'base64' }] };
}

/** The message as it travels, to be read once. Blind copies stand in its envelope alone. */
export function compose({ attachments = [], headers = {}, html, text, calendar, ...head }: OutgoingMessage): MimeNode {
  return new MailComposer({
    ...head,
    headers,
    ...(html && { html }),
    text: text || (html ? undefined : ''),
    ...(calendar && altWithCalendar(text ?? '', calendar)),
    textEncoding: 'quoted-printable',
    attachments: attachments.map(({ name, mime, data, cid }) => ({
      filename: name.replace(/["\r\n]/g, ''),
      contentType: mime,
      content: Readable.from(fromBase64(data)),
      cid: cid?.replace(/[<>"\r\n]/g, ''),
    })),
    disableFileAccess: true,
    disableUrlAccess: true,
  }).compile();
}
