import { shortName } from '#core/server/file-names.ts';
import type { OutgoingFile } from '../../shared/outgoing.ts';

const largestFile = 5 * 1024 * 1024;
const largestMail = 10 * 1024 * 1024;
const longestName = 140;

/** The files of a request that a mail can carry. From the one that would fill the mail on, all are left out. */
export function _sanitizeAtts(raw: unknown): OutgoingFile[] {
  const clean: OutgoingFile[] = [];
  let total = 0;
  for (const file of Array.isArray(raw) ? (raw as (Partial<OutgoingFile> | null)[]) : []) {
    if (!file?.name || !file.data) continue;
    const data = String(file.data);
    const size = Buffer.byteLength(data, 'base64');
    if (size > largestFile) continue;
    total += size;
    if (total > largestMail) break;
    const name = shortName(String(file.name), longestName);
    clean.push({
      name,
      mime: String(file.mime || 'application/octet-stream'),
      data,
      ...(file.cid && { cid: String(file.cid), inline: true }),
    });
  }
  return clean;
}
