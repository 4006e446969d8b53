import type { OutgoingFile } from '../../shared/outgoing.ts';
import { splitHead, type MailHeaders } from './headers.ts';
import { fromFile, isFile, _imapDecode } from './parse-message.ts';
import { _imapWalkParts } from './parts.ts';
import { transferDecoded } from './text.ts';

export interface MessageFile {
  headers: MailHeaders;
  html: string;
  text: string;
  files: OutgoingFile[];
}

/** A message with nothing cut or tidied, so that it can be edited and written again. */
export function readMessageFile(raw: Buffer): MessageFile {
  const { headers, body } = splitHead(fromFile(raw));
  const parts = _imapWalkParts(headers, body);
  const whole = (type: string): string =>
    parts
      .filter((part) => part.type === type && !isFile(part))
      .map(_imapDecode)
      .join('\n')
      .replaceAll('\r\n', '\n');
  const files = parts.filter(isFile).map(({ name, type: mime, cid, content, encoding }) => ({
    name: name || 'attachment',
    mime,
    data: content ? transferDecoded(content, encoding).toString('base64') : '',
    ...(cid && { cid }),
  }));
  return { headers, html: whole('text/html'), text: whole('text/plain'), files };
}
