/** The pictures and files of a conversation, which the Messages app keeps in a folder of its own. */
import { createReadStream } from 'node:fs';
import { mkdir, rename, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { disposition } from '#core/server/file-names.ts';
import { fromHome } from '#core/server/home-folder.ts';
import { insideFolder } from '#core/server/inside-folder.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { extensionOf, isHeic, pictureType } from '#book/documents/shared/file-kind.ts';
import { keepTextedFile, textedFile, type TextedFile } from '../shared/routes.ts';
import { messagesDb, messagesFolder, type MessagesDb } from './messages-db.ts';

const otherTypes: ReadonlyMap<string, string> = new Map(
  Object.entries({
    heic: 'image/heic',
    heif: 'image/heif',
    pdf: 'application/pdf',
    mov: 'video/quicktime',
    mp4: 'video/mp4',
    m4a: 'audio/mp4',
    caf: 'audio/x-caf',
    mp3: 'audio/mpeg',
    vcf: 'text/vcard',
    txt: 'text/plain',
  }),
);
const guessMime = (name: string): string => pictureType(name) ?? otherTypes.get(extensionOf(name)) ?? 'application/octet-stream';

interface Named {
  name: string;
  mime: string;
}
const isPicture = (file: Named): boolean => file.mime.startsWith('image/') || isHeic(file.name, file.mime);

interface Attachment {
  id: number;
  filename: string | null;
  mime_type: string | null;
  total_bytes: number | null;
  transfer_name: string | null;
  is_sticker: number | null;
}
const attachmentColumns = 'a.ROWID AS id, a.filename, a.mime_type, a.total_bytes, a.transfer_name, a.is_sticker';

function entryOf({ id, filename, mime_type, total_bytes, transfer_name, is_sticker }: Attachment): TextedFile {
  const name = transfer_name || basename(filename ?? '') || 'file';
  const file = { name, mime: mime_type || guessMime(name) };
  return { id: String(id), ...file, bytes: total_bytes ?? 0, image: isPicture(file), sticker: Boolean(is_sticker), missing: !filename };
}

/** What Messages draws a link's preview from; nobody sent it. */
const linkPreview = /\.pluginPayloadAttachment$/i;

export async function forMessages({ query }: MessagesDb, messageIds: readonly number[]): Promise<Map<number, TextedFile[]>> {
  const ids = messageIds.filter((id) => Number.isSafeInteger(id) && id > 0);
  const statement = `SELECT j.message_id AS message, ${attachmentColumns} FROM message_attachment_join j
    JOIN attachment a ON a.ROWID = j.attachment_id WHERE j.message_id IN (${ids})`;
  const rows = (ids.length && (await query<Attachment & { message: number }>(statement))) || [];
  const sent = rows.filter(({ filename }) => !linkPreview.test(filename ?? ''));
  return new Map([...Map.groupBy(sent, ({ message }) => message)].map(([message, own]) => [message, own.map(entryOf)]));
}

interface OnDisk extends Named {
  path: string;
}

/** Nothing outside the folder of attachments, whatever the database says. */
async function locate(app: App, id: string): Promise<OnDisk | null> {
  if (!/^[1-9]\d{0,14}$/.test(id)) return null;
  const [row] = (await app.use(messagesDb).query<Attachment>(`SELECT ${attachmentColumns} FROM attachment a WHERE a.ROWID = ${id}`)) ?? [];
  const path = row?.filename && (await insideFolder(join(messagesFolder(app), 'Attachments'), fromHome(app, row.filename)));
  return row && path ? { ...entryOf(row), path } : null;
}

const sizeOf = (path: string): Promise<number | null> =>
  stat(path).then(
    (found) => (found.isFile() ? found.size : null),
    () => null,
  );

/** The picture as a JPEG whose longest side is `side`; as it is where that fails, and null for one that no window can show then. */
async function jpegFor(app: App, id: string, picture: OnDisk, side?: number): Promise<OnDisk | null> {
  const [programs, folder] = [app.use(systemPrograms), join(app.dataDir, 'cache/sms')];
  const jpeg = {
    path: join(folder, `${id}${side ? `-${side}` : ''}.jpg`),
    name: `${picture.name.replace(/\.\w+$/, '')}.jpg`,
    mime: 'image/jpeg',
  };
  if (await sizeOf(jpeg.path)) return jpeg;
  if (programs.platform === 'darwin') {
    await mkdir(folder, { recursive: true });
    // It gets its name once it is whole, so that no other request is served half of it.
    const growing = join(folder, `${newId('new-')}.jpg`);
    const args = [
      '-s',
      'format',
      'jpeg',
      '-s',
      'formatOptions',
      '82',
      ...(side ? ['-Z', String(side)] : []),
      picture.path,
      '--out',
      growing,
    ];
    const ran = await programs.run('/usr/bin/sips', args, { patienceMs: 20_000 });
    if (ran.ok && (await sizeOf(growing))) return rename(growing, jpeg.path).then(() => jpeg);
    await rm(growing, { force: true });
  }
  return isHeic(picture.name, picture.mime) ? null : picture;
}

/** Anybody can text a page or a drawing with a script in it: it must not run as a page of the app. */
async function served({ path, name, mime }: OnDisk, how: 'inline' | 'attachment'): Promise<Reply> {
  const size = await sizeOf(path);
  if (size === null) return refuse(404, 'file missing');
  const headers = {
    'content-type': /^[\w.+-]+\/[\w.+-]+$/.test(mime) ? mime : 'application/octet-stream',
    'content-length': String(size),
    'cache-control': 'private, max-age=86400',
    'content-disposition': disposition(how, name),
    'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
    'x-content-type-options': 'nosniff',
  };
  return new Reply(200, headers, createReadStream(path));
}

const gone = 'That attachment is not on this Mac any more.';
const text = z.string().optional();

export const answerAttachments: Answered[] = [
  answer(textedFile, { id: z.string(), thumb: text, full: text, download: text }, async ({ id, thumb, full, download }, app) => {
    const file = await locate(app, id);
    if (!file) return refuse(404, gone);
    if (download !== undefined) return served(file, 'attachment');
    const shown = isPicture(file) ? await jpegFor(app, id, file, thumb !== undefined ? 640 : full !== undefined ? undefined : 1600) : file;
    return shown ? served(shown, 'inline') : refuse(415, 'Could not convert this image.');
  }),
  answer(keepTextedFile, { id: z.coerce.string(), contactId: text }, async ({ id, contactId }, app) => {
    if (!contactId) return refuse(400, 'contactId is required');
    if (!app.store.get('contact', contactId)) return refuse(404, 'That contact is not on file.');
    const file = await locate(app, id);
    if (!file) return refuse(404, gone);
    const { path, name, mime } = (isHeic(file.name, file.mime) && (await jpegFor(app, id, file))) || file;
    const [filing, owner, source] = [app.use(documentFiling), { entityType: 'contact', entityId: contactId }, { source: 'text' }];
    const size = (await sizeOf(path)) ?? 0;
    for (const known of await app.store.find('document', { ...owner, ...source, filename: name, size }))
      if (await filing.pathOf(known.id)) return { ok: true, document: known };
    const document = await filing.file({ ...owner, filename: name, mimeType: mime }, createReadStream(path), source);
    app.log(`[sms] filed a texted attachment on ${contactId}: ${name}`);
    return { ok: true, document };
  }),
];
