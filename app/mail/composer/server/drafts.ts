/** Unsent mail. A draft is a row of `email_send` that waits, with its files beside it. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import type { Write } from '#core/server/store.ts';
import { newId } from '#core/shared/records.ts';
import { onlyGiven } from '#core/shared/only-filled.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { waitingDrafts } from '#day/briefs/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { mailFiles } from '#mail/mailbox/server/door.ts';
import { wentAsFile, type EmailSend, type StoredFile } from '#mail/mailbox/shared/message.ts';
import { type MailAttachment, replyStyles } from '../shared/compose.ts';
import {
  autoDrafts,
  newDraftPrefix,
  readDraft,
  saveDraft,
  type DraftToSave,
  type WaitingDraft,
  type WholeDraft,
  type WrittenDraft,
} from '../shared/routes.ts';

const waiting = ['pending', 'generated', 'draft'];
const isDraft = (row: EmailSend): boolean => waiting.includes(row.status ?? '') && !wentAsFile(row);

/** A draft that waits for a person goes to the address that they have by now. */
export async function followAddress({ table, record, previous }: Write, { store }: App): Promise<void> {
  const [before, now] = [comparable(previous?.['email']), String(record['email'] ?? '').trim()];
  if (table !== 'contact' || !before || !now || comparable(now) === before) return;
  for (const draft of await store.find('email_send', { contactId: record.id }))
    if (isDraft(draft) && comparable(draft.to) === before)
      await store.patch('email_send', draft.id, { to: now, contactEmail: now, ...(draft.email && { email: now }) }, { actor: 'system' });
}

/** The composer names a new draft itself, so that a save which is sent twice makes one draft. */
function idFor({ store }: App, given = '', isStored = false): string {
  const row = given ? store.get('email_send', given) : null;
  const mayWrite = row ? isDraft(row) : !isStored && new RegExp(`^${newDraftPrefix}\\w+$`).test(given);
  return mayWrite ? given : newId(newDraftPrefix, 8);
}

/** Whether somebody else has saved a draft since the save that this one goes on from. */
function isBehind({ store }: App, { id = '', edition, after }: DraftToSave): boolean {
  const row = store.get('email_send', id);
  const [last = '', writer] = [row?.edition, edition?.split('.')[0]];
  return row !== null && isDraft(row) && Boolean(edition && last) && last !== after && last.split('.')[0] !== writer;
}

/** A multiple of four, so that each piece is base64 of its own. */
const pieceLength = 512 * 1024;

async function* bytesOf(base64: string): AsyncGenerator<Uint8Array> {
  for (let at = 0; at < base64.length; at += pieceLength) {
    yield Buffer.from(base64.slice(at, at + pieceLength), 'base64');
    await pause();
  }
}

async function keepFiles({ use }: App, id: string, files: readonly MailAttachment[]): Promise<StoredFile[]> {
  const kept: StoredFile[] = [];
  use(mailFiles).forget(id);
  for (const [at, { name, mime, data }] of files.entries())
    kept.push({ name, mime: mime.toLowerCase(), size: await use(mailFiles).keep(id, at, bytesOf(data)), hasFile: true });
  return kept;
}

async function save(
  app: App,
  id: string,
  { attachments, ...written }: WrittenDraft & Pick<DraftToSave, 'edition'>,
  wentElsewhere = false,
): Promise<void> {
  const files = attachments && { attachments: await keepFiles(app, id, attachments) };
  const given = onlyGiven(written);
  // What the app had prepared may hold its text in other fields too, and what is typed here takes the place of all.
  const prepared = { ...app.store.get('email_send', id), html: undefined, bodyText: undefined, unsigned: undefined };
  await app.store.put('email_send', {
    ...prepared,
    ...given,
    ...files,
    ...(wentElsewhere && { wentElsewhere }),
    id,
    kind: 'user_draft',
    status: 'pending',
  });
}

const recipientsOf = ({ to, contactEmail }: EmailSend): string => [to ?? contactEmail ?? ''].flat().join(', ');

async function whole(app: App, row: EmailSend): Promise<WholeDraft> {
  const {
    id,
    kind = '',
    cc,
    bcc,
    subject,
    body,
    companyId,
    recordId,
    fromAccount = row.accountEmail,
    replyStyle,
    followUps,
    inReplyTo,
    references,
    inReplyToEmailId = '',
  } = row;
  // A reply that the app prepared names what it answers in the fields of a sent mail.
  const prepared =
    inReplyTo || inReplyToEmailId ? ({ id: inReplyToEmailId, mode: 'reply', messageId: inReplyTo, references } as const) : undefined;
  const written = {
    to: recipientsOf(row),
    cc,
    bcc,
    subject,
    body,
    bodyHtml: row.bodyHtml || row.html,
    companyId,
    recordId,
    fromAccount,
    replyStyle,
    followUps,
  };
  // What the user saved is signed as they left it.
  const unsigned = kind !== 'user_draft' && (row.unsigned || !written.bodyHtml);
  return {
    id,
    kind,
    unsigned,
    edition: row.edition,
    ...written,
    answers: row.answers ?? prepared,
    attachments: await app.use(mailFiles).whole(row),
  };
}

function listed({ store }: App, row: EmailSend): WaitingDraft {
  const { id, status = '', kind = '', subject = '', contactId = '', body = '', updatedAt = '' } = row;
  const companyId = row.companyId || (store.get('contact', contactId)?.companyId ?? '');
  return { id, status, kind, to: recipientsOf(row), subject, companyId, body, updatedAt };
}

const text = z.string().optional();
const written = {
  id: text,
  isStored: z.boolean().optional(),
  edition: text,
  after: text,
  to: text,
  cc: text,
  bcc: text,
  subject: text,
  body: text,
  bodyHtml: text,
  companyId: text,
  recordId: text,
  fromAccount: text,
  answers: z
    .object({ id: z.string(), mode: z.enum(['new', 'reply', 'replyall', 'forward']), messageId: text, references: text })
    .optional(),
  replyStyle: z.enum(replyStyles).optional(),
  followUps: z
    .object({
      planned: z.array(z.object({ days: z.number(), followupId: text, inlineSubject: text, inlineBody: text, followupName: text })),
      contacts: z.record(z.string(), z.string()),
    })
    .optional(),
  attachments: z.array(z.object({ name: z.string(), mime: z.string(), size: z.number(), data: z.string() })).optional(),
};

export const draftRoutes: Answered[] = [
  answer(
    saveDraft,
    written,
    async (sent, app) => {
      const { id: given, isStored, after: _after, ...draft } = sent;
      const isTwin = isBehind(app, sent);
      const id = isTwin ? newId(newDraftPrefix, 8) : idFor(app, given, isStored);
      await save(app, id, draft, !isTwin && isStored && id !== given);
      return { ok: true, id, ...(isTwin && { isTwin }) };
    },
    { maxBytes: 40 * 1024 * 1024 },
  ),
  answer(readDraft, { id: z.string() }, async ({ id }, app) => {
    const row = app.store.get('email_send', id);
    return row && isDraft(row) ? { ok: true, draft: await whole(app, row) } : refuse(404, 'That draft was sent or discarded.');
  }),
  answer(autoDrafts, { mode: text }, async ({ mode = '' }, app) => {
    const { store, use } = app;
    const [own, prepared] = [[] as EmailSend[], [] as EmailSend[]];
    await eachInSteps(
      await store.findAny('email_send', { status: waiting }),
      (row) => void (isDraft(row) && (row.kind === 'user_draft' ? own : prepared).push(row)),
    );
    const fresh = await use(waitingDrafts).notStale(prepared);
    const isHere = await use(wall).mailOf(mode);
    const drafts = [...own, ...fresh].flatMap((row) => {
      const draft = listed(app, row);
      const { accountEmail = row.fromAccount, from } = row;
      return isHere({ accountEmail, from, companyId: draft.companyId }, 'out') ? draft : [];
    });
    return { ok: true, drafts: drafts.toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt)) };
  }),
];
