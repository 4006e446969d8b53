import { createWriteStream } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { App } from '#core/server/app.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { findMail, mailFiles } from '#mail/mailbox/server/door.ts';
import type { Document } from '../../shared/document.ts';
import { _vaultSafe } from '../vault/tree.ts';

const notKept = 'This file is not kept here; it is still in your mailbox.';
const withColleague = 'This file is not kept here; ask the colleague who sent it.';

export interface MailFile {
  name: string;
  mime: string;
  bytes: Iterable<Uint8Array>;
}

export function findMailFile({ store, use }: App, emailId: string, idx: number): MailFile | Reply {
  const { mail } = findMail(store, emailId) ?? {};
  const bytes = mail && use(mailFiles).read(mail, idx);
  const { name = 'file', mime = '' } = mail?.attachments?.[idx] ?? {};
  return bytes ? { name, mime, bytes } : refuse(404, mail?.syncedFromInstall ? withColleague : notKept);
}

const keptMs = 60_000;

/** A copy that is looked into as any other file is, and gone a minute later. */
export async function copyOf({ name, bytes }: MailFile): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'zovira-mail-file-'));
  setTimeout(() => void rm(folder, { recursive: true, force: true }), keptMs).unref();
  const path = join(folder, `file${extname(name).replace(/[^.\w]/g, '')}`);
  await pipeline(Readable.from(bytes), createWriteStream(path, { mode: 0o600 }));
  return path;
}

/** The name that an attachment gets when it is filed, by which its document is found again. */
export function _inboxAttSafeName({ name }: { name?: string }, index: number): string {
  return _vaultSafe(name ?? '') || `attachment-${index + 1}`;
}

/** Tells which attachment a document was filed from. Older ones know only the name that they got. */
export function isFiledFrom(document: Pick<Document, 'emailIdx' | 'filename'>, file: { name?: string }, index: number): boolean {
  return document.emailIdx === undefined
    ? document.filename?.toLowerCase() === _inboxAttSafeName(file, index).toLowerCase()
    : document.emailIdx === index;
}
