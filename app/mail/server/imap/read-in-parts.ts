import type { ImapFlow, MessageStructureObject } from 'imapflow';
import { _decodeMimeWords, splitHead } from '../mime/headers.ts';
import { assemble, isFile, type ParsedMessage } from '../mime/parse-message.ts';
import { bareId, type MimePart } from '../mime/parts.ts';

type ListedPart = MimePart & { part: string };

export interface FileOnServer {
  /** Its place among the message's files. */
  index: number;
  /** Its number in the message's structure. */
  part: string;
  size: number;
}

/** A long message: its texts, and its files by name and size. Nothing when it is gone. */
export async function readInParts(client: ImapFlow, uid: number, maxBytes: number): Promise<{ message: ParsedMessage; files: FileOnServer[] } | undefined> {
  const found = await client.fetchOne(String(uid), { uid: true, headers: true, bodyStructure: true }, { uid: true });
  if (!found || !found.headers || !found.bodyStructure) return undefined;
  const parts = listParts(found.bodyStructure);
  const texts = parts.filter((part) => !isFile(part)).map(({ part }) => part);
  const read = texts.length ? await client.downloadMany(String(uid), texts, { uid: true, maxBytes }) : {};
  return {
    message: assemble(splitHead(found.headers).headers, parts.map((part) => withBytes(part, read[part.part]?.content))),
    files: parts.filter(isFile).map(({ part, size }, index) => ({ index, part, size })),
  };
}

function withBytes(part: MimePart, bytes: Buffer | null | undefined): MimePart {
  return bytes ? { ...part, bytes } : part;
}

function listParts(node: MessageStructureObject): ListedPart[] {
  // An attached message has its own parts below it, but is one file.
  if (node.childNodes && node.type !== 'message/rfc822') return node.childNodes.flatMap(listParts);
  const name = node.dispositionParameters?.['filename'] || node.parameters?.['name'] || '';
  return [
    {
      part: node.part ?? '1',
      type: node.type.toLowerCase(),
      charset: node.parameters?.['charset'] ?? '',
      name: _decodeMimeWords(name),
      cid: bareId(node.id),
      attached: node.disposition?.toLowerCase() === 'attachment',
      size: node.size ?? 0,
    },
  ];
}
