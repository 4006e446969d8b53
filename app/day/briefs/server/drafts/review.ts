/** What the review window does with a draft before it goes out. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { atEndOfBody } from '#core/server/edit-html.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { refuseUnread } from '#core/server/unread-text.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { takes } from '#mail/composer/shared/takes.ts';
import { _inboxTextToHtml } from '#mail/composer/shared/text.ts';
import { findMail, sending } from '#mail/mailbox/server/door.ts';
import type { AnyMail, EmailSend } from '#mail/mailbox/shared/message.ts';
import { sendQueue } from '#outreach/sequences/server/door.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { isWaitingDraft, readBriefDraft, regenerateDraft, saveBriefDraft, scheduleDraft, type Variant } from '../../shared/send-draft.ts';
import { questionIn } from '../replies/acts.ts';
import { notFilledIn, styled, textOf, wantsSignature } from './send.ts';
import { nobodyKnown, type Person, personOf, writeTo } from './write.ts';

const gone = 'That draft is not waiting any more.';
const waiting = ({ store }: App, id: string): EmailSend | null => {
  const draft = store.get('email_send', id);
  return isWaitingDraft(draft) ? draft : null;
};

/** An edited text takes the place of the styled body. */
const edited = (subject: string, body?: string): Partial<EmailSend> => ({
  subject,
  ...(body !== undefined && ({ body, bodyText: body, html: undefined, bodyHtml: undefined } as Partial<EmailSend>)),
});

const recipientsOf = ({ to, contactEmail, cc, bcc }: EmailSend): string[] =>
  [to || contactEmail, cc, bcc]
    .flatMap((field) => _emailHeaderAddrs([field ?? ''].flat().join(', ')))
    .map(({ email }) => email.toLowerCase());

/** The person a draft goes to: the one it names, else whoever has its address. */
async function recipientOf(app: App, draft: EmailSend): Promise<Person | null> {
  const { contactId = '', entityType = '', entityId = '' } = draft as EmailSend & { entityType?: string; entityId?: string };
  const named = personOf(app, { type: 'contact', id: contactId }) ?? personOf(app, { type: entityType, id: entityId });
  if (named) return named;
  const [to] = _emailHeaderAddrs(String(draft.to || draft.contactEmail || ''));
  const known = to ? (await app.use(addressIndex)()).withAddress(to.email) : [];
  return known.map((one) => personOf(app, one)).find((person) => person !== null) ?? null;
}

async function schedule(
  app: App,
  asked: { id: string; dueAt: string; subject: string; body?: string | undefined },
): Promise<{ ok: true } | Reply> {
  const found = waiting(app, asked.id);
  if (!found) return refuse(409, gone);
  if (Date.parse(asked.dueAt) <= app.now()) return refuse(400, 'That time has passed.');
  const person = await recipientOf(app, found);
  if (person?.type !== 'contact') return refuse(409, 'Only mail to a contact can wait for its time. Add the recipient as a contact first.');
  if (_doNotContact(person.record)) return refuse(409, `${displayName('contact', person.record)} asked not to be written to.`);
  // A mail that waits for its time goes to the contact's own address, and to nobody else.
  const [own, to] = [firstText(person.record, 'email').toLowerCase(), recipientsOf(found)];
  if (to.some((address) => address !== own))
    return refuse(
      409,
      `A scheduled mail goes to ${own || 'the address on file'} alone, and this one is for ${to.join(', ')}. Send it now instead.`,
    );
  const draft = waiting(app, asked.id);
  if (!draft) return refuse(409, gone);
  const open = notFilledIn(app, { ...draft, ...edited(asked.subject, asked.body) });
  if (open) return refuse(409, open);
  // Nothing is awaited between that look and this claim, so the draft can't be sent as well.
  await app.store.patch('email_send', draft.id, { ...edited(asked.subject, asked.body), status: 'scheduled' });
  const dueAt = new Date(asked.dueAt).toISOString();
  const text = asked.body ?? (styled(draft) ? undefined : textOf(app, draft));
  const { inReplyTo, references, accountEmail } = draft;
  // An edited text takes the place of the styled one, and with it of its signature.
  const signature = wantsSignature(app, text === undefined ? draft : { ...draft, html: '', bodyHtml: '' }) ? '<br><br>{{signature}}' : '';
  try {
    await app.use(sendQueue).add({
      contactId: person.record.id,
      dueAt,
      inlineSubject: asked.subject,
      inlineBody: atEndOfBody(text === undefined ? styled(draft) : `<div>${_inboxTextToHtml(text)}</div>`, signature),
      fromAccount: accountEmail,
      ...(inReplyTo && { inReplyTo, references }),
    });
  } catch (error) {
    await app.store.patch('email_send', draft.id, { status: draft.status ?? 'generated' });
    throw error;
  }
  // Until then, the mail that it answers waits for nobody.
  const answered = findMail(app.store, draft.inReplyToEmailId ?? '');
  if (answered) await app.store.patch(answered.table, answered.mail.id, { snoozedUntil: dueAt } as Partial<AnyMail>);
  await app.use(sending).draftSent(draft.id);
  return { ok: true };
}

type Again = NonNullable<typeof regenerateDraft.sent>;

/** `subject` and `body` are the draft as it stands in the window, else as it is stored. */
async function writeAgain(app: App, draft: EmailSend, { note, variants = 0, subject = draft.subject ?? '', body }: Again) {
  // An answer may be to somebody on no record, of whom the company is known.
  const about = (await recipientOf(app, draft)) ?? accountWith(app.store, draft.companyId ?? '');
  if (!about) throw nobodyKnown();
  const asked = findMail(app.store, draft.inReplyToEmailId ?? '')?.mail;
  const task = [
    `the same as this draft, written anew. The draft has the subject “${subject}” and says:\n${(body ?? textOf(app, draft)).slice(0, 4000)}`,
    asked && `It answers this email:\n${questionIn(app, asked)}`,
    note.trim() && `What the user wants changed: ${note.trim()}`,
  ];
  async function take(how = ''): Promise<{ subject: string; body: string }> {
    const written = await writeTo(app, about!, [...task, how].filter(Boolean).join('\n'));
    // An answer under another subject would leave its conversation, and some models write none.
    return draft.inReplyTo || asked || !written.subject ? { ...written, subject } : written;
  }
  if (!variants) return { ok: true as const, draft: await take() };
  const written = await Promise.allSettled(
    takes.slice(0, variants).map(async ([label, how]): Promise<Variant> => ({ label, ...(await take(how)) })),
  );
  const good = written.flatMap((one) => (one.status === 'fulfilled' ? one.value : []));
  const failed = written.find((one) => one.status === 'rejected');
  if (!good.length && failed) throw failed.reason;
  return { ok: true as const, variants: good.map(({ label, subject, body }) => ({ label, subject, body })) };
}

const id = z.string().min(1);
const text = { subject: z.string().optional(), body: z.string().optional() };
const words = z.object({ subject: z.string(), body: z.string() });

export const answerReview: Answered[] = [
  answer(readBriefDraft, { id }, async ({ id: draftId }, app) => {
    const draft = waiting(app, draftId);
    if (!draft) return refuse(404, gone);
    const [person, to] = [await recipientOf(app, draft), String(draft.to || draft.contactEmail || '')];
    const name = person ? displayName(person.type, person.record) : '';
    const shown = { to, name, subject: firstText(draft, 'subject'), bodyText: textOf(app, draft), extracted: Boolean(styled(draft)) };
    const inComposer = draft.kind === 'user_draft';
    return { ok: true, draft: { id: draftId, ...shown, inComposer } };
  }),
  answer(saveBriefDraft, { id, subject: z.string(), body: z.string().optional(), before: words.optional() }, async (sent, app) => {
    const draft = waiting(app, sent.id);
    if (!draft) return refuse(409, gone);
    const unread = refuseUnread({ subject: firstText(draft, 'subject'), body: textOf(app, draft) }, sent, sent.before);
    if (unread) return unread;
    await app.store.patch('email_send', sent.id, edited(sent.subject, sent.body));
    return { ok: true };
  }),
  answer(scheduleDraft, { id, dueAt: z.iso.datetime({ offset: true }), subject: z.string(), body: z.string().optional() }, (sent, app) =>
    schedule(app, sent),
  ),
  answer(regenerateDraft, { id, note: z.string(), variants: z.number().int().min(1).max(3).optional(), ...text }, async (sent, app) => {
    const draft = waiting(app, sent.id);
    if (!draft) return refuse(404, gone);
    try {
      return await writeAgain(app, draft, sent);
    } catch (error) {
      return refuse(502, error instanceof Error ? error.message : 'The AI wrote nothing. Try again.');
    }
  }),
];
