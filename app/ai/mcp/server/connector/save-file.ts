import { extname } from 'node:path';
import { aText, inputOf, type ToolInput } from '#ai/tools/shared/tool.ts';
import { fileDocument, removeDocument } from '#book/documents/shared/document.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import type { Io } from './io.ts';
import { aChoice, oneOf, textOf, type OutsideTool } from './tool.ts';

const recordTypes = ['company', 'contact', 'opportunity', 'lead', 'partner'] as const;
const megabyte = 1024 * 1024;
const office = 'application/vnd.openxmlformats-officedocument';
const mimeTypes = new Map(
  Object.entries({
    '.csv': 'text/csv',
    '.docx': `${office}.wordprocessingml.document`,
    '.eml': 'message/rfc822',
    '.gif': 'image/gif',
    '.html': 'text/html',
    '.ics': 'text/calendar',
    '.jpeg': 'image/jpeg',
    '.jpg': 'image/jpeg',
    '.json': 'application/json',
    '.md': 'text/markdown',
    '.pdf': 'application/pdf',
    '.png': 'image/png',
    '.pptx': `${office}.presentationml.presentation`,
    '.svg': 'image/svg+xml',
    '.txt': 'text/plain',
    '.webp': 'image/webp',
    '.xlsx': `${office}.spreadsheetml.sheet`,
    '.zip': 'application/zip',
  }),
);

function bytesOf({ content, content_base64: encoded }: ToolInput): Buffer {
  if (content && encoded) throw new Error('send content or content_base64, not both');
  if (!content && !encoded) throw new Error('the file is empty: send content (text) or content_base64');
  const base64 = textOf(encoded)
    .replace(/^data:[^,]*,/, '')
    .replace(/\s/g, '');
  if (/[^A-Za-z0-9+/_-]/.test(base64.replace(/={1,2}$/, ''))) throw new Error('content_base64 is not base64');
  const bytes = content ? Buffer.from(String(content)) : Buffer.from(base64, 'base64');
  if (!bytes.length) throw new Error('the file is empty');
  if (bytes.length > 25 * megabyte) throw new Error(`the file is ${Math.round(bytes.length / megabyte)} MB; the limit here is 25 MB`);
  return bytes;
}

function sizeOf({ length }: Buffer): string {
  if (length < 1024) return `${length} bytes`;
  return length < megabyte ? `${Math.round(length / 1024)} KB` : `${(length / megabyte).toFixed(1)} MB`;
}

/** The record that a tool was pointed at, by its name. */
export async function nameOfRecord(io: Io, type: (typeof recordTypes)[number], id: string): Promise<string> {
  const { record } = await io.api(oneRecord, { type, id }).catch((error: Error) => {
    if (error.cause !== 404) throw error;
    throw new Error(`no ${type} with id ${id} in zovira. Find it with search_records, or ask the user which record this belongs to.`);
  });
  return displayName(type, record) || id;
}

export const TOOLS: OutsideTool[] = [
  {
    name: 'save_file',
    description:
      'File a document on a record in zovira, under its Documents. Send text as content, anything else as content_base64; 25 MB at most.',
    input_schema: inputOf(
      {
        filename: aText('The file’s name with its extension.'),
        entity_type: aChoice('The type of the record.', recordTypes),
        entity_id: aText('The record’s id, from search_records.'),
        content: aText('The file as text.'),
        content_base64: aText('The file in base64, in the place of content.'),
        mime_type: aText('Taken from the extension when absent.'),
      },
      'filename',
      'entity_type',
      'entity_id',
    ),
    presses: [fileDocument, oneRecord, removeDocument],
    async run(args, io) {
      const filename = textOf(
        textOf(args['filename'])
          .split(/[\\/]/)
          .at(-1)
          ?.replace(/\p{Cc}/gu, ''),
      );
      if (/^\.{0,2}$/.test(filename)) throw new Error('filename is required');
      const entityType = oneOf({ entity_type: args['entityType'], ...args }, 'entity_type', recordTypes);
      const entityId = textOf(args['entity_id'] ?? args['entityId']);
      if (!entityId)
        throw new Error('entity_id is required: find the record with search_records first, or ask the user which record it belongs to');
      const bytes = bytesOf(args);
      const mimeType =
        textOf(args['mime_type']) ||
        mimeTypes.get(extname(filename).toLowerCase()) ||
        (args['content'] ? 'text/plain' : 'application/octet-stream');
      const name = await nameOfRecord(io, entityType, entityId);

      const { document, reused } = await io.put(fileDocument, { entityType, entityId, filename, mimeType }, bytes, mimeType);
      const isCopy = reused && (await io.api(removeDocument, { id: document.id }).catch(() => false));
      if (isCopy) return `"${filename}" is already filed on ${name} with exactly this content, so nothing was added.`;
      return `Saved "${document.filename || filename}" (${sizeOf(bytes)}) to ${name} -- under its Documents in zovira. Document id ${document.id}.`;
    },
  },
];
