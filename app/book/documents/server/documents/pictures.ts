import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';

const pngMark = '\x89PNG';

/** Whether base64 begins with the bytes of a picture. */
export function _uploadIsImage(dataB64: string): boolean {
  const head = Buffer.from(dataB64.slice(0, 64), 'base64').toString('latin1');
  if (head.length < 12) return false;
  if (['\xff\xd8\xff', pngMark, 'GIF8', 'BM'].some((mark) => head.startsWith(mark))) return true;
  return /^(RIFF.{4}WEBP|.{4}ftyp(hei[cx]|hev[cx]|m[is]f1|avi[fs]))/s.test(head);
}

/** The chunks of an icon file that may hold a PNG, with its size in pixels. */
const _ICNS_PNG = new Map(
  Object.entries({ icp4: 16, icp5: 32, icp6: 64, ic07: 128, ic08: 256, ic09: 512, ic10: 1024, ic11: 32, ic12: 64, ic13: 256, ic14: 512 }),
);

/** The smallest picture of a macOS icon file that is sharp enough, else its largest. */
export function _icnsPng(bytes: Buffer): Buffer | null {
  if (bytes.length < 8 || bytes.toString('latin1', 0, 4) !== 'icns') return null;
  const end = Math.min(bytes.readUInt32BE(4), bytes.length);
  const found: { pixels: number; data: Buffer }[] = [];
  for (let at = 8; at + 8 <= end;) {
    const length = bytes.readUInt32BE(at + 4);
    if (length < 8 || at + length > end) break;
    const [pixels, data] = [_ICNS_PNG.get(bytes.toString('latin1', at, at + 4)), bytes.subarray(at + 8, at + length)];
    // The same chunks may hold JPEG 2000, which no window can show.
    if (pixels && data.length > 8 && data.toString('latin1', 0, 4) === pngMark) found.push({ pixels, data });
    at += length;
  }
  found.sort((a, b) => a.pixels - b.pixels);
  return (found.find(({ pixels }) => pixels >= 128) ?? found.at(-1))?.data ?? null;
}

/** An iPhone's photo as a JPEG; nothing on a computer that can't make one. */
export async function jpegOf(app: App, path: string): Promise<Buffer | undefined> {
  const programs = app.use(systemPrograms);
  if (programs.platform !== 'darwin') return undefined;
  const folder = await mkdtemp(join(tmpdir(), 'zovira-photo-'));
  try {
    const jpeg = join(folder, 'photo.jpg');
    const args = ['-s', 'format', 'jpeg', '-s', 'formatOptions', '82', '-Z', '2400', path, '--out', jpeg];
    const ran = await programs.run('/usr/bin/sips', args, { patienceMs: 20_000 });
    return ran.ok ? await readFile(jpeg) : undefined;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
