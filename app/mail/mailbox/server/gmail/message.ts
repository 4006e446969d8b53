import { headersFrom } from '../mime/headers.ts';
import { assemble, type ParsedMessage } from '../mime/parse-message.ts';
import { partHead, type MimePart } from '../mime/parts.ts';
import { isWideUtf8 } from '../mime/text.ts';
import { getAttachment, type Ask, type GmailMessage, type GmailPart } from './api.ts';

const mostFiles = 30;
/** Fetched with the message; larger files come after it. */
const smallFile = 128 * 1024;
const FILE_MAX = 25 * 1024 * 1024;

/** A message of the Gmail API in the shape that every mailbox's messages take. */
export async function parseMessage(ask: Ask, token: string, { id, payload = {} }: GmailMessage): Promise<ParsedMessage> {
  const parts: MimePart[] = [];
  let files = 0;
  for (const part of leavesOf(payload)) {
    const { attachmentId, size = 0 } = part.body ?? {};
    const isWanted = attachmentId && size <= FILE_MAX && ++files <= mostFiles;
    parts.push(await mimePart(part, isWanted ? () => getAttachment(ask, token, id, attachmentId) : undefined));
  }
  return assemble(headersFrom(payload.headers ?? []), parts);
}

async function mimePart(part: GmailPart, fetchFile?: () => Promise<Buffer>): Promise<MimePart> {
  const { data, size = 0 } = part.body ?? {};
  // Gmail keeps a long letter as it keeps a file.
  const isLetter = !part.filename && /^text\/(?:plain|html)$/i.test(part.mimeType ?? '');
  const small = fetchFile && (isLetter || size <= smallFile) ? await fetchFile() : undefined;
  const content = data === undefined ? small : Buffer.from(data, 'base64url');
  const more = content ? { content } : fetchFile && { fetch: async () => inOne(await fetchFile()) };
  return { ...headOf(part, content), size, ...more };
}

/** Gmail gives most texts in UTF-8, whatever charset their headers still name. */
function headOf(part: GmailPart, content?: Buffer): Omit<MimePart, 'size'> {
  const head = partHead(headersFrom(part.headers ?? []));
  const charset = content && isWideUtf8(content) ? 'utf-8' : head.charset;
  return { ...head, name: part.filename || head.name, type: part.mimeType?.toLowerCase() || head.type, charset };
}

async function* inOne(content: Buffer): AsyncGenerator<Buffer> {
  yield content;
}

function leavesOf(part: GmailPart): GmailPart[] {
  return part.parts?.length && part.mimeType !== 'message/rfc822' ? part.parts.flatMap(leavesOf) : [part];
}
