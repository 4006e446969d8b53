import { createReadStream } from 'node:fs';
import { open, stat, type FileHandle } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { crc32, createDeflateRaw, deflateRaw } from 'node:zlib';
import type { ZipEntry } from './zip-reader.ts';

/** Sizes and offsets are 32-bit fields in this format: nothing larger is written, and nothing larger is read back. */
const maxZipBytes = 0xffff_ffff;

const pieceBytes = 1_048_576;
const stored = 0;
const deflated = 8;
const deflate = promisify(deflateRaw);

/** Bytes in memory, or the path of a file that is read in pieces. */
export type ZipInput = { name: string; data: Uint8Array } | { name: string; file: string };

/** Writes the entries straight into a file that only its owner can read; gives the number of bytes. */
export async function writeZip(outPath: string, entries: ZipInput[]): Promise<number> {
  const out = await open(outPath, 'w', 0o600);
  try {
    const written: ZipEntry[] = [];
    let end = 0;
    const append = async (bytes: Uint8Array): Promise<void> => {
      if (end + bytes.length > maxZipBytes) throw new Error('This is larger than 4 GB, the most that a zip file holds.');
      await writeAt(out, bytes, end);
      end += bytes.length;
    };
    for (const entry of entries) {
      const offset = end;
      await append(localHeader({ name: entry.name, method: deflated, crc: 0, compSize: 0, bytes: 0, offset }));
      const start = end;
      const packed = 'file' in entry ? await packFile(entry.file, append) : await packData(entry.data, append);
      const done = { ...packed, name: entry.name, compSize: end - start, offset };
      await writeAt(out, localHeader(done), offset);
      written.push(done);
    }
    const directory = Buffer.concat(written.map(directoryHeader));
    const directoryAt = end;
    await append(directory);
    await append(endRecord(written.length, directory.length, directoryAt));
    await out.sync();
    return end;
  } finally {
    await out.close();
  }
}

type Append = (bytes: Uint8Array) => Promise<void>;
type Packed = Pick<ZipEntry, 'method' | 'crc' | 'bytes'>;

async function packData(data: Uint8Array, append: Append): Promise<Packed> {
  const smaller = await deflate(data);
  const method = smaller.length < data.length ? deflated : stored;
  await append(method === deflated ? smaller : data);
  return { method, crc: crc32(data), bytes: data.length };
}

async function packFile(path: string, append: Append): Promise<Packed> {
  if ((await stat(path)).size > maxZipBytes) throw new Error(`${path} is larger than 4 GB, the most that a zip file holds.`);
  let crc = 0;
  let bytes = 0;
  await pipeline(
    createReadStream(path, { highWaterMark: pieceBytes }),
    async function* (pieces: AsyncIterable<Buffer>) {
      for await (const piece of pieces) {
        crc = crc32(piece, crc);
        bytes += piece.length;
        yield piece;
      }
    },
    createDeflateRaw(),
    async (packed: AsyncIterable<Buffer>) => {
      for await (const piece of packed) await append(piece);
    },
  );
  return { method: deflated, crc, bytes };
}

async function writeAt(out: FileHandle, bytes: Uint8Array, position: number): Promise<void> {
  for (let done = 0; done < bytes.length;) {
    done += (await out.write(bytes, done, bytes.length - done, position + done)).bytesWritten;
  }
}

/** Says that a name is UTF-8. Else other programs read "Müller" in a code page of old. */
const namedInUtf8 = 0x800;

/** The fields that both headers of an entry hold, from the version on; the time and date stay zero. */
function commonFields(entry: ZipEntry): Buffer {
  const fields = Buffer.alloc(26);
  fields.writeUInt16LE(20, 0);
  fields.writeUInt16LE(/^[\0-\x7f]*$/.test(entry.name) ? 0 : namedInUtf8, 2);
  fields.writeUInt16LE(entry.method, 4);
  fields.writeUInt32LE(entry.crc, 10);
  fields.writeUInt32LE(entry.compSize, 14);
  fields.writeUInt32LE(entry.bytes, 18);
  fields.writeUInt16LE(Buffer.byteLength(entry.name), 22);
  return fields;
}

function localHeader(entry: ZipEntry): Buffer {
  return Buffer.concat([Buffer.from([0x50, 0x4b, 3, 4]), commonFields(entry), Buffer.from(entry.name)]);
}

function directoryHeader(entry: ZipEntry): Buffer {
  const rest = Buffer.alloc(14);
  rest.writeUInt32LE(entry.offset, 10);
  return Buffer.concat([Buffer.from([0x50, 0x4b, 1, 2, 20, 0]), commonFields(entry), rest, Buffer.from(entry.name)]);
}

function endRecord(count: number, directoryBytes: number, directoryAt: number): Buffer {
  const record = Buffer.alloc(22);
  record.writeUInt32LE(0x0605_4b50, 0);
  record.writeUInt16LE(count, 8);
  record.writeUInt16LE(count, 10);
  record.writeUInt32LE(directoryBytes, 12);
  record.writeUInt32LE(directoryAt, 16);
  return record;
}
