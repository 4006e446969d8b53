import { eachInSteps } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import type { MailRow, StoredFile } from '../../shared/message.ts';
import type { OutgoingFile } from '../../shared/outgoing.ts';

/** The files of stored mails. Small ones ride in the mail's record, large ones lie beside it. */
export interface MailFiles {
  /** A file's bytes, in pieces; null when they are not kept. */
  read(mail: MailRow, index: number): Iterable<Uint8Array> | null;
  /** All files of a mail that are kept, to go out with another; `size` in bytes. */
  whole(mail: MailRow): Promise<(OutgoingFile & { size: number })[]>;
  /** Keeps a large file as it arrives; gives its size as the mail's record tells it, that of the base64 text. */
  keep(mailId: string, index: number, content: AsyncIterable<Uint8Array>): Promise<number>;
  /** Forgets the large files of a mail, or one of them. */
  forget(mailId: string, index?: number): void;
}

const table =
  'CREATE TABLE IF NOT EXISTS _mail_files (mail TEXT, file INTEGER, piece INTEGER, bytes BLOB, PRIMARY KEY (mail, file, piece))';
const selectPiece = 'SELECT bytes FROM _mail_files WHERE mail = ? AND file = ? AND piece = ?';
/** What one write may hold the server with. */
const pieceBytes = 256 * 1024;

export function makeMailFiles({ store }: { store: Store }): MailFiles {
  store.rawExec(table);

  function* pieces(mail: string, file: number): Generator<Uint8Array> {
    for (let piece = 0; ; piece += 1) {
      const [row] = store.rawAll<{ bytes: Uint8Array }>(selectPiece, [mail, file, piece]);
      if (!row) return;
      yield row.bytes;
    }
  }
  const read: MailFiles['read'] = ({ id, attachments }, index) => {
    const file = attachments?.[index] as (StoredFile & { data?: string }) | undefined;
    const inline = file?.b64 || file?.data;
    if (inline) return [Buffer.from(inline, 'base64')];
    return file?.hasFile ? pieces(id, index) : null;
  };
  return {
    read,
    async whole(mail) {
      const files: (OutgoingFile & { size: number })[] = [];
      for (const [at, { name, mime }] of (mail.attachments ?? []).entries()) {
        const gathered: Uint8Array[] = [];
        await eachInSteps(read(mail, at) ?? [], (piece) => gathered.push(piece));
        const bytes = Buffer.concat(gathered);
        if (bytes.length) files.push({ name, mime, size: bytes.length, data: bytes.toString('base64') });
      }
      return files;
    },
    async keep(mail, file, content) {
      store.rawRun('DELETE FROM _mail_files WHERE mail = ? AND file = ?', [mail, file]);
      let size = 0;
      let piece = 0;
      for await (const bytes of inPieces(content)) {
        store.rawRun('INSERT INTO _mail_files VALUES (?, ?, ?, ?)', [mail, file, piece++, bytes]);
        size += bytes.length;
      }
      return Math.ceil(size / 3) * 4;
    },
    forget(mail, file) {
      if (file === undefined) store.rawRun('DELETE FROM _mail_files WHERE mail = ?', [mail]);
      else store.rawRun('DELETE FROM _mail_files WHERE mail = ? AND file = ?', [mail, file]);
    },
  };
}

async function* inPieces(content: AsyncIterable<Uint8Array>): AsyncGenerator<Buffer> {
  let gathered: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of content) {
    gathered.push(chunk);
    length += chunk.length;
    if (length < pieceBytes) continue;
    yield Buffer.concat(gathered);
    [gathered, length] = [[], 0];
  }
  if (length) yield Buffer.concat(gathered);
}
