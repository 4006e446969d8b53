/** The three ways by which a queued mail leaves: the events relay, the user's own mailbox, or as a draft file. */
import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { safeFileName } from '#core/server/file-names.ts';
import { newId } from '#core/shared/records.ts';
import { mailFiles, mailReading, sending } from '#mail/mailbox/server/door.ts';
import type { EmailSend } from '#mail/mailbox/shared/message.ts';
import type { MailPurpose, MailToSend, MailToWrite, NotSent, OutgoingFile, SendAbout, Tracked } from '#mail/mailbox/shared/outgoing.ts';
import { trackedSends } from '#outreach/tracking/server/door.ts';
import type { Claim, ScheduledEmail } from '../../shared/scheduled-email.ts';
import { remotePictures } from '../body/pictures.ts';
import { eventMail, sendQueue, type EventMail } from '../door.ts';
import { fileSent } from './file-sent.ts';
import { withoutRe, workingFolder, type Letter } from './letter.ts';

/** A claimed row and its message. */
export interface Parcel {
  row: ScheduledEmail;
  to: string;
  letter: Letter;
}
/** Nothing when the row is settled. */
type Delivery = Promise<NotSent | undefined>;

export function aboutOf({ contactId, sequenceId, sequenceName, stepNum, totalSteps }: ScheduledEmail): SendAbout {
  return { contactId, entityType: 'contact', entityId: contactId, sequenceId, sequenceName, stepNum, totalSteps };
}

/** The events' side of the queue, where this row goes through their relay. */
export function relayFor(app: App, row: ScheduledEmail): EventMail | undefined {
  const events = app.use(eventMail);
  return !row.channel && app.loadConfig().eventSendVia === 'relay' && events.isEventMail(row) ? events : undefined;
}

export function senderOf({ store }: App, { fromAccount, sequenceId = '' }: ScheduledEmail): string {
  return fromAccount || store.get('sequence', sequenceId)?.fromAccount || '';
}

/** Who comes to an event is told of it as long as they take mail at all; what else waits goes only to whom may still be written to. */
export const purposeOf = ({ kind }: ScheduledEmail): MailPurpose => (kind === 'event_notice' ? 'service' : 'outreach');

function recordOf({ to, letter: { subject, body, html, text, parent } }: Parcel): Partial<EmailSend> {
  return { to, subject, body, html, bodyText: text, ...(parent && { parentSendId: parent.id }) };
}

async function noteClaim({ store }: App, { id }: ScheduledEmail, fields: Partial<Claim>): Promise<void> {
  const claim = store.get('scheduled_email', id)?.claim;
  if (claim) await store.patch('scheduled_email', id, { claim: { ...claim, ...fields } });
}

/** What the user's own mailbox does to every body, for the other two ways. */
async function prepared(app: App, { to, letter }: Parcel): Promise<{ html: string; trk: Tracked | null }> {
  const [config, tracking] = [app.loadConfig(), app.use(trackedSends)];
  return tracking._trackPrepare(config, tracking._unsubAppend(config, app.use(remotePictures)._zvBakeKnownRemoteImgAttrs(letter.html), to));
}

async function fileTracked(
  app: App,
  parcel: Parcel,
  trk: Tracked | null,
  send: Partial<EmailSend> & { via: string },
  more?: Partial<ScheduledEmail>,
): Promise<undefined> {
  const { row, to, letter } = parcel;
  await fileSent(app, row, { ...recordOf(parcel), ...(trk && { trackId: trk.token }), ...send }, more);
  await app.use(trackedSends)._trackRecordSend(trk, { ...aboutOf(row), to, subject: letter.subject, via: send.via });
}

async function byRelay(app: App, parcel: Parcel, relay: EventMail): Delivery {
  const { row, to, letter } = parcel;
  const { html, trk } = await prepared(app, parcel);
  const text = app.use(mailReading).plainOf(html);
  const [mail, via] = [{ purpose: purposeOf(row), to, subject: letter.subject, html, text }, 'events-relay'];
  if (relay.wants(row, app.now())) {
    const handed = await relay.hand(row, mail);
    if (handed.ok) {
      const { cloudSendAt } = handed;
      const more = { status: 'handed', handedAt: new Date(app.now()).toISOString(), cloudSendAt, sentAt: undefined };
      await fileTracked(app, parcel, trk, { via, status: 'handed', cloudSendAt, sentAt: cloudSendAt }, more);
      // Whoever was stopped while it was handed over is stopped there too.
      const { ifUnsent } = app.store.get('scheduled_email', row.id) ?? {};
      return void (ifUnsent && (await app.use(sendQueue).change(row.id, ['handed'], ifUnsent)));
    }
    const { alreadySent, sentAt, messageId = '' } = handed;
    if (alreadySent) return fileTracked(app, parcel, trk, { via, messageId, ...(sentAt && { sentAt }) });
  }
  if (Date.parse(row.dueAt ?? '') > app.now()) return { ok: false, error: '', outcome: 'later' };
  await noteClaim(app, row, { leaving: true });
  const sent = await relay.send(row, mail);
  return sent.ok ? fileTracked(app, parcel, trk, { via, messageId: sent.messageId ?? '' }) : sent;
}

/** An answer stays in its conversation, and so does a step that answers the one before it, or a follow-up of the same subject. */
function threadOf(
  { inReplyTo, references = '', sequenceId }: ScheduledEmail,
  { subject, parent }: Letter,
): { inReplyTo: string; references: string } | undefined {
  if (inReplyTo) return { inReplyTo, references };
  if (!parent?.messageId || !/^re:/i.test(subject) || !(sequenceId || withoutRe(subject) === withoutRe(parent.subject))) return undefined;
  return { inReplyTo: parent.messageId, references: [parent.references, parent.messageId].filter(Boolean).join(' ') };
}

/** The mailbox that a row's mail will leave from. */
function mailboxOf(app: App, row: ScheduledEmail): string {
  const config = app.loadConfig();
  return app.use(sending).leavesFrom(config, { fromAccount: senderOf(app, row) }) || (config.userEmail ?? '');
}

async function filesFor(app: App, row: ScheduledEmail, to: string): Promise<OutgoingFile[]> {
  const repeated = app.store.get('email_send', row.filesOfSendId ?? '');
  const files = repeated ? await app.use(mailFiles).whole(repeated) : [];
  return row.channel ? files : [...files, ...app.use(eventMail).filesFor(row, to, mailboxOf(app, row))];
}

async function byMailbox(app: App, parcel: Parcel): Delivery {
  const { row, to, letter } = parcel;
  const { subject, html } = letter;
  const [config, fromAccount, thread] = [app.loadConfig(), senderOf(app, row), threadOf(row, letter)];
  const messageId = `<${randomUUID()}@${mailboxOf(app, row).split('@')[1] ?? 'zovira.app'}>`;
  const attachments = await filesFor(app, row, to);
  const sender = row.channel ? {} : app.use(eventMail).senderFor(row);
  const message: MailToSend = {
    purpose: purposeOf(row),
    to: [to],
    subject,
    html,
    ...(attachments.length && { attachments }),
    fromAccount,
    ...sender,
    headers: {
      ...sender.headers,
      'Message-ID': messageId,
      ...(thread && { 'In-Reply-To': thread.inReplyTo, References: thread.references }),
    },
    about: aboutOf(row),
    onLeaving: ({ tracked }) => noteClaim(app, row, { leaving: true, to, subject, messageId, tracked }),
  };
  const sent = await app.use(sending)._sendEmailDirect(config, message);
  if (!sent.ok) return sent;
  const { via, from, accountEmail, trackId } = sent;
  const sentBy = { via, from, accountEmail, fromAddr: accountEmail, messageId: sent.messageId ?? '' };
  return void (await fileSent(app, row, { ...recordOf(parcel), ...sentBy, ...thread, ...(trackId && { trackId }) }));
}

/** Writes a message into `out/`, for the user's mail program to open; gives the file's name. */
export async function writeDraft(app: App, message: MailToWrite): Promise<string> {
  const folder = join(workingFolder(app), 'out');
  const name = `${safeFileName(`${message.to.join(' ')} - ${message.subject}`, 60)} ${newId('', 3)}.eml`;
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, name), await app.use(sending).asFile(app.loadConfig(), message), { flag: 'wx' });
  return name;
}

async function asDraft(app: App, parcel: Parcel): Delivery {
  const { html, trk } = await prepared(app, parcel);
  const emlPath = `out/${await writeDraft(app, { to: [parcel.to], subject: parcel.letter.subject, html, attachments: await filesFor(app, parcel.row, parcel.to) })}`;
  return fileTracked(app, parcel, trk, { via: 'eml', status: 'generated', emlPath }, { emlPath });
}

export function deliver(app: App, parcel: Parcel): Delivery {
  const relay = relayFor(app, parcel.row);
  if (relay) return byRelay(app, parcel, relay);
  return app.use(sending)._resolveSendMethod(app.loadConfig()).method ? byMailbox(app, parcel) : asDraft(app, parcel);
}
