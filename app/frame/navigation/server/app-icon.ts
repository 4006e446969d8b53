import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { imageReply, noImage } from '#core/server/image-reply.ts';
import type { Reply } from '#core/server/reply.ts';

const day = 24 * 3600;
const types: Record<string, string> = { '.png': 'image/png', '.svg': 'image/svg+xml' };
const pngMark = Buffer.from([0x89, 0x50, 0x4e, 0x47]);

/** The smallest picture of at least 4 KB that a Mac's icon file holds ready to show; it keeps one for each size. */
export function pngOf(icns: Buffer): Buffer | undefined {
  const pictures: Buffer[] = [];
  for (let at = 8; at + 8 <= icns.length;) {
    const length = icns.readUInt32BE(at + 4);
    if (length < 8) break;
    const picture = icns.subarray(at + 8, at + length);
    if (picture.subarray(0, 4).equals(pngMark)) pictures.push(picture);
    at += length;
  }
  pictures.sort((a, b) => a.length - b.length);
  return pictures.find(({ length }) => length >= 4096) ?? pictures.at(-1);
}

export async function iconReply(file: string | undefined): Promise<Reply> {
  const body = file && (await readFile(file).catch(() => undefined));
  if (!body) return noImage;
  const type = types[extname(file).toLowerCase()];
  if (type) return imageReply(type, body, day);
  const png = pngOf(body);
  return png ? imageReply('image/png', png, day) : noImage;
}
