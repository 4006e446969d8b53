// Pictures and documents of zones, and the files that readers leave. Each is named by the hash of its bytes, and kept once.
import { createHash } from 'node:crypto';
import { z } from 'zod';
import { imageReply } from '#core/server/image-reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import type { FileName } from '#zones/hub/shared/operations.ts';
import { _wzDropSniff, largestDrop } from '#zones/hub/shared/dropped-file.ts';
import { mediaNamesIn, youngMs } from '#zones/hub/shared/media.ts';
import { forAnyone, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { forReaders } from './gate.ts';
import { forOwners } from './owner.ts';
import { publishersOf, sharedRoom } from './shared-pages.ts';
import { noteAct } from './readers.ts';
import { cutTo, hour, megabyte, spend, takenAs } from './room.ts';

type Shelf = 'media' | 'doc' | 'drop';
const mediaPath = `${cloudPaths.roomBaseUrl}/media`;
const dropsOfRoom = { most: 30, perMs: hour };
const year = 31_536_000;

const mediaBase = ({ address }: Cloud): string => `${address}${mediaPath}/`;

function keep(cloud: Cloud, shelf: Shelf, holder: string, mime: string, bytes: Buffer): string {
  const h = createHash('sha256').update(bytes).digest('hex');
  cloud.db
    .prepare('INSERT INTO room_files VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET wantedMs = excluded.wantedMs')
    .run(shelf, holder, h, mime, cloud.now(), bytes);
  return h;
}

/** To ask for a file is to want it: no tidy takes it before the page that shows it has come. */
function held(cloud: Cloud, shelf: Shelf, holder: string, items: FileName[]): string[] {
  const want = cloud.db.prepare('UPDATE room_files SET wantedMs = ? WHERE shelf = ? AND holder = ? AND h = ?');
  return items.map(({ h }) => h).filter((h) => want.run(cloud.now(), shelf, holder, h).changes);
}

function keepAll(cloud: Cloud, shelf: Shelf, holder: string, items: (FileName & { b64: string })[]): string[] {
  return items.map(({ mime, b64 }) => keep(cloud, shelf, holder, mime, Buffer.from(b64, 'base64')));
}

function fileOf({ db }: Cloud, shelf: Shelf, holder: string, h: string): { mime: string; b64: string } {
  const file = db
    .prepare<[string, string, string], { mime: string; bytes: Buffer }>(
      'SELECT mime, bytes FROM room_files WHERE shelf = ? AND holder = ? AND h = ?',
    )
    .get(shelf, holder, h);
  if (!file) throw new Refusal(404, 'That file is not there any more.');
  return { mime: file.mime, b64: file.bytes.toString('base64') };
}

function picturesOf(cloud: Cloud, owner: string): { h: string; ageMs: number; inUse: boolean }[] {
  const { db } = cloud;
  const pages = db
    .prepare(
      'SELECT payload FROM room_pages JOIN rooms ON token = room WHERE owner = :owner UNION ALL SELECT payload FROM room_parts WHERE owner = :owner',
    )
    .pluck()
    .iterate({ owner }) as Iterable<string>;
  const shown = new Set(Array.from(pages, mediaNamesIn).flat());
  const pictures = db
    .prepare<[string], { h: string; wantedMs: number }>("SELECT h, wantedMs FROM room_files WHERE shelf = 'media' AND holder = ?")
    .all(owner);
  return pictures.map(({ h, wantedMs }) => ({ h, ageMs: cloud.now() - wantedMs, inUse: shown.has(h) }));
}

const h = z.string().regex(/^[0-9a-f]{64}$/);
const names = { items: z.array(z.object({ h, mime: z.string() })).max(2000) };
const filesOf = (mime: RegExp) => ({ items: z.array(z.object({ h, mime: z.string().regex(mime), b64: z.string() })).max(500) });

export const fileEndpoints: Endpoint[] = [
  forOwners('docHave', names, ({ items }, cloud, { email }) => ({ have: held(cloud, 'doc', email, items) })),
  forOwners('docPut', filesOf(/^[\w.+-]+\/[\w.+-]+$/), ({ items }, cloud, { email }) => ({ have: keepAll(cloud, 'doc', email, items) }), {
    maxBytes: 40 * megabyte,
  }),
  forOwners('mediaHave', names, ({ items }, cloud, { email }) => ({ have: held(cloud, 'media', email, items), base: mediaBase(cloud) })),
  forOwners(
    'mediaPut',
    filesOf(/^image\/[\w.+-]+$/),
    ({ items }, cloud, { email }) => ({ have: keepAll(cloud, 'media', email, items), base: mediaBase(cloud) }),
    { maxBytes: 16 * megabyte },
  ),
  forOwners('mediaList', {}, (_, cloud, { email }) => ({ items: picturesOf(cloud, email) })),
  forOwners('mediaRemove', { hs: z.array(h) }, ({ hs }, cloud, { email }) => {
    const spare = picturesOf(cloud, email).filter((one) => hs.includes(one.h) && !one.inUse && one.ageMs > youngMs);
    for (const one of spare) cloud.db.prepare("DELETE FROM room_files WHERE shelf = 'media' AND holder = ? AND h = ?").run(email, one.h);
    return { removed: spare.map((one) => one.h) };
  }),
  // Nobody can name a picture without having it, so this service asks for no pass.
  forOwners('mediaPass', {}, (_, cloud) => ({ on: false, from: mediaBase(cloud), to: mediaBase(cloud) })),
  forOwners('roomDropGet', { room: z.string(), h }, (sent, cloud, caller) =>
    fileOf(cloud, 'drop', sharedRoom(cloud, caller, sent.room).token, sent.h),
  ),

  forAnyone({ method: 'GET', path: `${mediaPath}/:h` }, { h }, (sent, { db }) => {
    const picture = db
      .prepare<[string], { mime: string; bytes: Buffer }>(
        "SELECT mime, bytes FROM room_files WHERE h = ? AND shelf = 'media' ORDER BY rowid",
      )
      .get(sent.h);
    if (!picture) throw new Refusal(404, 'There is no such picture.');
    return imageReply(picture.mime, picture.bytes, year);
  }),
  forReaders('roomDoc', { h }, (sent, cloud, { room }) => {
    const isOnPage = cloud.db.prepare('SELECT 1 FROM room_pages WHERE room = ? AND instr(payload, ?)').get(room.token, sent.h);
    if (!isOnPage) throw new Refusal(404, 'That document is not on this page.');
    const holder = publishersOf(cloud, room).find((owner) => held(cloud, 'doc', owner, [{ h: sent.h, mime: '' }]).length);
    return fileOf(cloud, 'doc', holder ?? room.owner, sent.h);
  }),
  forReaders(
    'roomDrop',
    { name: cutTo(160), mime: cutTo(120), b64: z.string(), about: cutTo(120), name_by: cutTo(120) },
    ({ name, mime, b64, about, name_by, once }, cloud, reader) => {
      const bytes = Buffer.from(b64, 'base64');
      if (bytes.length > largestDrop) throw new Refusal(413, 'That file is over 10 MB.');
      const sniffed = _wzDropSniff(bytes, mime);
      if (!sniffed.ok) throw new Refusal(400, sniffed.error);
      spend(cloud, `drops of ${reader.room.token}`, dropsOfRoom);
      return cloud.db.transaction(() => {
        const handle = keep(cloud, 'drop', reader.room.token, mime, bytes);
        const file = { label: name, h: handle, mime, size: bytes.length, about };
        const act =
          takenAs(cloud, reader.room, once) ?? noteAct(cloud, reader, { kind: 'drop', name: name_by, ...file, once: once || undefined });
        return { h: handle, at: act.at };
      })();
    },
    { maxBytes: 14 * megabyte },
  ),
];
