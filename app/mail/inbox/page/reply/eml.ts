/** A mail as a file that the user's mail program opens for sending. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { base64OfText, headerPerson, headerWords } from '#core/shared/header-words.ts';
import { saveEml } from '#book/record-page/shared/report-routes.ts';
import { wordsOf } from '../conversation/mail-html.ts';

const CRLF = '\r\n';

function part(headers: string[], base64: string): string {
  return [...headers, 'Content-Transfer-Encoding: base64', '', ...(base64.match(/.{1,76}/g) ?? [])].join(CRLF);
}

function multipart(kind: string, parts: string[]): string {
  const boundary = `zv-${kind}-${Date.now().toString(36)}`;
  return [
    `Content-Type: multipart/${kind}; boundary="${boundary}"`,
    '',
    ...parts.flatMap((one) => [`--${boundary}`, one]),
    `--${boundary}--`,
  ].join(CRLF);
}

function filePart({ name, mime, data }: { name: string; mime: string; data: string }): string {
  const type = /^[\w.+-]+\/[\w.+-]+$/.test(mime) ? mime : 'application/octet-stream';
  const encoded = encodeURIComponent(name.toWellFormed()).replace(/['()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16)}`);
  return part([`Content-Type: ${type}`, `Content-Disposition: attachment; filename*=UTF-8''${encoded}`], data);
}

/**
 * Saves a mail into the data folder's `out`, with the composer's attachments and, as a `reply`, in the thread that
 * `_zvReplyRef` names. Throws when the file can't be saved.
 */
export async function _ddBuildAndDownloadEml(
  to: string,
  subject: string,
  html: string,
  text = '',
  {
    reply,
    attachments = on._mailAtts,
    cc = '',
    bcc = '',
  }: { reply?: boolean; attachments?: typeof on._mailAtts; cc?: string; bcc?: string } = {},
): Promise<void> {
  if (!reply) on._zvReplyRef = null;
  const words = multipart('alternative', [
    part(['Content-Type: text/plain; charset=utf-8'], base64OfText(text || wordsOf(html))),
    part(['Content-Type: text/html; charset=utf-8'], base64OfText(html)),
  ]);
  const body = attachments.length ? multipart('mixed', [words, ...attachments.map(filePart)]) : words;
  const people = Object.entries({ To: to, Cc: cc, Bcc: bcc }).flatMap(([line, them]) =>
    them || line === 'To' ? `${line}: ${_emailHeaderAddrs(them).map(headerPerson).join(', ')}` : [],
  );
  const head = ['X-Unsent: 1', ...people, `Subject: ${headerWords(subject)}`, 'MIME-Version: 1.0'];
  const eml = on._zvEmlIdentityHeaders(CRLF) + [...head, body, ''].join(CRLF);
  const name =
    subject
      .replace(/[^\p{L}\p{N}]+/gu, ' ')
      .trim()
      .slice(0, 60) || 'mail';
  const saved = await ask(saveEml, { filename: `${name}.eml`, eml, openFolder: true });
  if (!saved.ok) throw new Error(saved.error);
}
