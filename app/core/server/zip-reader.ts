import { constants } from 'node:buffer';
import { setMaxListeners, type EventEmitter } from 'node:events';
import { createWriteStream } from 'node:fs';
import { open, type FileHandle } from 'node:fs/promises';
import { PassThrough, Readable, type Writable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { crc32, createInflateRaw } from 'node:zlib';

export interface ZipEntry {
  name: string;
  /** 0 for stored, 8 for deflated. */
  method: number;
  crc: number;
  compSize: number;
  bytes: number;
  /** Where the entry's local header begins. */
  offset: number;
}

export interface ZipReader {
  entries: ZipEntry[];
  /** Null when the entry is damaged, or unpacks to more than an honest file would. */
  read(entry: ZipEntry): Promise<Buffer | null>;
  /** Unpacks an entry in pieces into a file that only its owner can read; false when the entry is damaged. */
  extract(entry: ZipEntry, path: string): Promise<boolean>;
  close(): Promise<void>;
}

const endBytes = 22;
const longestComment = 0xffff;
/** Of all entries together: in a crafted zip they share the same packed bytes. */
const mostRead = 4 * constants.MAX_STRING_LENGTH;

/** Reads a zip of stored and deflated entries from its file; one that is no zip has no entries. */
export async function openZip(path: string): Promise<ZipReader> {
  const file = await open(path);
  // Each entry's stream listens for the file to close.
  setMaxListeners(0, file as unknown as EventEmitter);
  let left = mostRead;
  return {
    entries: await _zipEntries(file),
    async read(entry) {
      if (entry.bytes > constants.MAX_STRING_LENGTH || (left -= entry.bytes) < 0) return null;
      const bytes = new PassThrough();
      const [whole, all] = await Promise.all([unpack(file, entry, bytes), buffer(bytes).catch(() => null)]);
      return whole ? all : null;
    },
    extract: (entry, to) => unpack(file, entry, createWriteStream(to, { mode: 0o600, flush: true })),
    close: () => file.close(),
  };
}

/** False for a damaged entry; a fault of the disk itself is thrown. */
async function unpack(file: FileHandle, entry: ZipEntry, into: Writable): Promise<boolean> {
  try {
    const opened = entry.method === 8 ? createInflateRaw() : new PassThrough();
    await pipeline(await packedStream(file, entry), opened, (pieces: AsyncIterable<Buffer>) => checked(pieces, entry), into);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).syscall) throw error;
    return false;
  }
}

async function packedStream(file: FileHandle, entry: ZipEntry): Promise<Readable> {
  const header = await readAt(file, entry.offset, 30);
  if (![0, 8].includes(entry.method) || header.length < 30 || header.readUInt32LE(0) !== 0x0403_4b50) throw new Error('not readable');
  const start = entry.offset + 30 + header.readUInt16LE(26) + header.readUInt16LE(28);
  if (!entry.compSize) return Readable.from([]);
  return file.createReadStream({ start, end: start + entry.compSize - 1, autoClose: false, highWaterMark: 1_048_576 });
}

/** Never lets out more than the entry's header promises, and fails when the bytes are not the ones that went in. */
async function* checked(pieces: AsyncIterable<Buffer>, entry: ZipEntry): AsyncGenerator<Buffer> {
  let crc = 0;
  let bytes = 0;
  for await (const piece of pieces) {
    crc = crc32(piece, crc);
    bytes += piece.length;
    if (bytes > entry.bytes) break;
    yield piece;
  }
  if (bytes !== entry.bytes || crc !== entry.crc) throw new Error('damaged');
}

async function _zipEntries(file: FileHandle): Promise<ZipEntry[]> {
  const { size } = await file.stat();
  const tailAt = Math.max(0, size - endBytes - longestComment);
  const tail = await readAt(file, tailAt, size - tailAt);
  const endAt = tail.lastIndexOf(Buffer.from([0x50, 0x4b, 5, 6]), -endBytes);
  if (endAt < 0) return [];
  const directory = await readAt(file, tail.readUInt32LE(endAt + 16), Math.min(size, tail.readUInt32LE(endAt + 12)));
  const entries: ZipEntry[] = [];
  for (let at = 0; at + 46 <= directory.length && directory.readUInt32LE(at) === 0x0201_4b50;) {
    const nameEnd = at + 46 + directory.readUInt16LE(at + 28);
    entries.push({
      name: directory.toString('utf8', at + 46, nameEnd),
      method: directory.readUInt16LE(at + 10),
      crc: directory.readUInt32LE(at + 16),
      compSize: directory.readUInt32LE(at + 20),
      bytes: directory.readUInt32LE(at + 24),
      offset: directory.readUInt32LE(at + 42),
    });
    at = nameEnd + directory.readUInt16LE(at + 30) + directory.readUInt16LE(at + 32);
  }
  return entries;
}

async function readAt(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const { buffer: bytes, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position);
  return bytes.subarray(0, bytesRead);
}
