import type { App } from '#core/server/app.ts';
import type { AnyMail, MailTable } from '#mail/mailbox/shared/message.ts';
import { directionOf, timeOf } from '#mail/mailbox/shared/message.ts';
import { _docCategoryOf } from '../../shared/document-category.ts';
import { nameOf, type ListedDocument } from '../../shared/document.ts';
import type { FileEntry } from '../../shared/files.ts';
import { _catHeal } from '../documents/list-documents.ts';
import { isFiledFrom } from '../documents/mail-file.ts';

export function documentEntry(app: App, document: ListedDocument): FileEntry {
  const { id: docId, mimeType: mime = '', size = 0, uploadedAt, createdAt, emailId, extractError, textLength } = document;
  const docCategory = _catHeal(app, document);
  return {
    docId,
    name: nameOf(document),
    mime,
    size,
    src: 'filed',
    at: uploadedAt || createdAt || '',
    ...(docCategory && { docCategory }),
    ...(emailId && { emailId }),
    ...(extractError && !textLength && { noText: extractError }),
    ...(document._relationName && { borrowedFrom: document._relationName }),
  };
}

/** Each invitation and each answer to it brings a calendar file, which the calendar has read. A list of days, such as holidays, is a document. */
function isOfMeeting({ store }: App, id: string, table: MailTable, idx: number): boolean {
  const text = Buffer.from((store.get(table, id) as AnyMail | null)?.attachments?.[idx]?.b64 ?? '', 'base64').toString('latin1');
  return !text || /^METHOD:(?!PUBLISH\b)/im.test(text);
}

/**
 * What a mail brought along, but for the pictures in its text. An attachment that became one of the `filed` documents is
 * that document, with what the mail tells of it.
 */
export function collect(app: App, mail: AnyMail, table: MailTable, filed: readonly ListedDocument[]): FileEntry[] {
  const dir = directionOf(mail, table);
  const told = {
    src: 'mail' as const,
    emailId: mail.id,
    dir,
    from: dir === 'out' && !mail.syncedFromInstall ? 'you' : (mail.from ?? ''),
    subject: mail.subject ?? '',
    at: timeOf(mail),
  };
  return (mail.attMeta ?? []).flatMap((file, idx): FileEntry[] => {
    const { name, mime, size, inline, cleared, removed } = file;
    const document = filed.find((one) => isFiledFrom(one, file, idx));
    if (document) return [{ ...documentEntry(app, document), ...told, idx, filed: true, hasFile: !cleared }];
    if (removed || !name || (inline && mime.startsWith('image/'))) return [];
    if (/\.ics$/i.test(name) && isOfMeeting(app, mail.id, table, idx)) return [];
    const docCategory = _docCategoryOf(name);
    // A mail knows the length of the base64 text.
    const bytes = cleared ? size : Math.floor(size * 0.75);
    return [
      {
        ...told,
        idx,
        name,
        mime,
        size: bytes,
        inline,
        hasFile: !cleared,
        ...(docCategory && { docCategory }),
        ...(cleared && { gone: true }),
      },
    ];
  });
}
