import { Readable } from 'node:stream';
import MailComposer from 'nodemailer/lib/mail-composer';
import type MimeNode from 'nodemailer/lib/mime-node';
import type { OutgoingMessage } from '../../shared/outgoing.ts';
import { fromBase64 } from '../files/from-base64.ts';

/** The message as it travels, to be read once. Blind copies stand in its envelope alone. */
export function compose({ attachments = [], headers = {}, html, text, ...head }: OutgoingMessage): MimeNode {
  return new MailComposer({
    ...head,
    headers,
    ...(html && { html }),
    text: text || (html ? undefined : ''),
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
