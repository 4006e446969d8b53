import type { ImapFlow, MessageStructureObject } from 'imapflow';
import { _decodeMimeWords, splitHead } from '../mime/headers.ts';
import { assemble, isFile, type ParsedMessage } from '../mime/parse-message.ts';
import { bareId, letterName, mostParts, textForm, type MimePart } from '../mime/parts.ts';

type ListedPart = MimePart & { part: string };

const largestFile = 40 * 1024 * 1024;
/** What one command fetches of a file. */
const chunkSize = 1024 * 1024;

/** A long message: its texts and small files, and the others still to be fetched. Nothing when it is gone. */
export async function readInParts(client: ImapFlow, uid: number, maxBytes: number): Promise<ParsedMessage | undefined> {
  const id = String(uid);
  const found = await client.fetchOne(id, { uid: true, headers: true, bodyStructure: true }, { uid: true });
  if (!found || !found.headers || !found.bodyStructure) return undefined;
  const parts = listParts(found.bodyStructure).slice(0, mostParts);
  // Each file that is fetched by itself has the server go through the whole message again.
  let room = maxBytes;
  const small = parts.filter((part) => !isFile(part) || (part.size <= room && (room -= part.size) >= 0)).map(({ part }) => part);
  const read = small.length ? await client.downloadMany(id, small, { uid: true, maxBytes }) : {};
  checkUsable(client);
  const withContent = (part: ListedPart): MimePart => {
    const content = read[part.part]?.content;
    if (content) return { ...part, content };
    if (part.size > largestFile) return part;
    return { ...part, fetch: () => download(client, id, part.part) };
  };
  return assemble(splitHead(found.headers).headers, parts.map(withContent));
}

async function download(client: ImapFlow, id: string, part: string): Promise<AsyncIterable<Uint8Array> | undefined> {
  const { content } = await client.download(id, part, { uid: true, decodeText: false, chunkSize });
  if (!content) checkUsable(client);
  return content;
}

/** A connection that is gone answers nothing, which must not be taken for an empty message. */
function checkUsable(client: ImapFlow): void {
  if (!client.usable) throw new Error('The connection to the mail server broke.');
}

function listParts(node: MessageStructureObject): ListedPart[] {
  // An attached message has its own parts below it, but is one file.
  if (node.childNodes && node.type !== 'message/rfc822') return node.childNodes.flatMap(listParts);
  const name = node.dispositionParameters?.['filename'] || node.parameters?.['name'] || letterName(node.envelope?.subject);
  return [
    {
      part: node.part ?? '1',
      type: node.type.toLowerCase(),
      ...textForm(node.parameters),
      name: _decodeMimeWords(name),
      cid: bareId(node.id),
      attached: node.disposition?.toLowerCase() === 'attachment',
      size: node.size ?? 0,
    },
  ];
}
