/** Stored mail as the inbox delivers it: slim for lists, whole for the reader. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { Reply } from '#core/server/reply.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { request } from '#core/shared/route.ts';
import { accountIdOf } from '#book/companies/server/door.ts';
import { mailFile } from '#book/documents/shared/files.ts';
import { addressIndex, type Addresses } from '#book/search/server/door.ts';
import { inboxLists, mailFiles, mailIndex, mailReading } from '#mail/mailbox/server/door.ts';
import { relayLabel } from '#mail/mailbox/shared/account-query.ts';
import type { IndexedMail, LiteMail } from '#mail/mailbox/shared/inbox-lists.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';
import { _looksLikeRealHtml, readable } from '#mail/mailbox/shared/reading/plain-body.ts';
import { _emailThreadSegments, beginningOf, type Segment } from '#mail/mailbox/shared/reading/segments.ts';
import { zvSystemAddress } from '#mail/mailbox/shared/system-mail.ts';
import type { Attachment, InboxMessage, InlineImage, MessagePerson } from '../shared/message.ts';
import { readAttachment, readConversation, readMessage, readMessages } from '../shared/routes.ts';
import { _zvHistoryCutIndex } from '../shared/turns/trimming.ts';
import { conversations } from './conversations.ts';
import { lastSentTo } from './last-sent.ts';
import { noMail } from './mail.ts';

/** Older rows keep their HTML in `body`. */
const isHtml = (text: string): boolean => _looksLikeRealHtml(text.slice(0, 3000));
const plain = (app: App, text = ''): string => (isHtml(text) ? app.use(mailReading).textOfHtml(text) : text);

/** A notice of the app's own services shows the person whom it is about, so that an answer reaches them. */
function senderOf({ dir, addr }: IndexedMail, mail: LiteMail): string {
  const from = mail.from || mail.fromAddr || (dir === 'in' ? addr : (mail.accountEmail ?? ''));
  const isNotice = dir === 'in' && addr && zvSystemAddress(from) && !zvSystemAddress(addr);
  return isNotice ? `"${(mail.fromName ?? '').replaceAll('"', '')}" <${addr}>` : from;
}

/** Every state is spelled out, since the page lays a new row over the one that it holds. */
function slim(app: App, place: IndexedMail, mail: LiteMail): InboxMessage {
  const body = plain(app, mail.body);
  const unread = place.dir === 'in' && Boolean(mail.inboxUnread);
  return {
    id: place.id,
    dir: place.dir,
    at: place.at,
    from: senderOf(place, mail),
    ...('replyTo' in mail && { replyTo: mail.replyTo }),
    to: [mail.to ?? []].flat().join(', ') || (place.dir === 'out' ? place.addr : ''),
    cc: mail.cc ?? '',
    addr: place.addr,
    subject: mail.subject ?? '',
    body,
    snippet: mail.snippet || beginningOf(body, mail.from),
    companyId: place.acct,
    bucket: place.bk,
    party: place.pty,
    contactId: mail.contactId ?? '',
    contactEmail: mail.contactEmail ?? '',
    contactName: mail.contactName ?? '',
    accountEmail: mail.accountEmail ?? '',
    messageId: mail.messageId ?? '',
    inReplyTo: mail.inReplyTo ?? '',
    references: mail.references ?? '',
    mailClass: mail.mailClass ?? '',
    relay: relayLabel(mail),
    unread,
    inboxUnread: unread,
    replied: Boolean(mail.replied),
    forwarded: Boolean(mail.forwarded),
    noreply: Boolean(mail.noreply),
    archived: Boolean(place.archived),
    done: Boolean(place.done),
    flagColor: place.flag,
    inboxFolder: place.folder,
    ...(mail.attMeta && { attMeta: mail.attMeta }),
    attN: mail.attN,
  };
}

export async function slimMessages(app: App, places: readonly IndexedMail[]): Promise<InboxMessage[]> {
  const rows = new Map<string, LiteMail>();
  for (const [table, some] of Map.groupBy(places, ({ tbl }) => tbl)) {
    for (const row of await app.use(inboxLists)._thLiteRows(
      table,
      some.map(({ id }) => id),
    ))
      rows.set(row.id, row);
  }
  const messages: InboxMessage[] = [];
  for (const place of places) {
    const row = rows.get(place.id);
    if (row) messages.push(slim(app, place, row));
    await pause();
  }
  return messages;
}

/** `filed` holds the places of those that are documents now. */
function attachmentsOf({ attachments = [] }: AnyMail, filed: ReadonlySet<number | undefined>): Attachment[] {
  return attachments.map((file, idx) => {
    const {
      name,
      filename,
      mime = '',
      size = 0,
      inline = false,
      cleared,
      removed,
      b64,
      data,
      hasFile,
    } = file as typeof file & { filename?: string; data?: string };
    const gone = { ...(cleared && { cleared }), ...(removed && { removed }) };
    return {
      idx,
      name: name || filename || 'attachment',
      mime,
      size,
      inline,
      ...gone,
      hasFile: Boolean(b64 || data || hasFile),
      filed: filed.has(idx),
    };
  });
}

function peopleOf({ store }: App, names: Addresses, { from, to, cc }: InboxMessage): MessagePerson[] {
  const written = new Map([cc, to, from].flatMap(_emailHeaderAddrs).map(({ email, name }) => [email, name]));
  return [...written].map(([email, name]) => {
    const contact = store.get('contact', names.withAddress(email).find(({ type }) => type === 'contact')?.id ?? '');
    return { email, name: name || contact?.name || '', jobTitle: contact?.jobTitle || contact?.title || '', inDb: contact !== null };
  });
}

const longestSegment = 20_000;

/** For the reader `cut` means that words are missing, which a signature that was left out is not. */
function segmentsOf(app: App, text: string, html: string, { from, at }: InboxMessage): Segment[] {
  const unsigned = app.use(mailReading).signatureCutter(html);
  return _emailThreadSegments(text, from, at, _emailHeaderAddrs(from)[0]?.email).map(({ cut: _signature, ...segment }) => {
    const words = readable(unsigned(segment.text), html !== '');
    return words.length > longestSegment ? { ...segment, text: words.slice(0, longestSegment), cut: true } : { ...segment, text: words };
  });
}

interface Around {
  names: Addresses;
  filed: ReadonlySet<number | undefined>;
}

function whole(app: App, { names, filed }: Around, place: IndexedMail, mail: AnyMail, withHtml: boolean): InboxMessage {
  const { html = '', attachments = [], ...fields } = mail;
  const bodyText = mail.bodyText || plain(app, app.use(mailReading).wholeText(mail)) || plain(app, html);
  const message = slim(app, place, {
    ...fields,
    body: '',
    snippet: mail.snippet || beginningOf(bodyText, mail.from),
    attN: attachments.length,
  });
  const cut = _zvHistoryCutIndex(bodyText);
  const [body, quoted] = cut > 0 ? [bodyText.slice(0, cut), bodyText.slice(cut)] : [bodyText, ''];
  const isRich = html || 'bodyHtml' in mail || isHtml(mail.body ?? '');
  const shown = withHtml && (isRich ? app.use(mailReading).shownHtml(mail) : { html: '', remote: false });
  return {
    ...message,
    body: readable(body, html !== ''),
    quoted: quoted.trim(),
    bodyText,
    segments: segmentsOf(app, bodyText, html, message),
    people: peopleOf(app, names, message),
    attachments: attachmentsOf(mail, filed),
    ...(shown && { bodyHtml: shown.html, remote: shown.remote }),
  };
}

export async function wholeMessages(app: App, places: readonly IndexedMail[], withHtml: boolean): Promise<InboxMessage[]> {
  const names = await app.use(addressIndex)();
  const messages: InboxMessage[] = [];
  for (const place of places) {
    const mail = app.store.get(place.tbl, place.id);
    const documents = mail?.attachments?.length ? await app.store.find('document', { emailId: place.id }) : [];
    // Those of an account that the mail was filed under before are not among its account's documents.
    const ofAccount = documents.filter((document) => !place.acct || accountIdOf(app.store, { ...document }) === place.acct);
    const filed = new Set(ofAccount.map(({ emailIdx }) => emailIdx));
    if (mail) messages.push(whole(app, { names, filed }, place, mail, withHtml));
    await pause();
  }
  return messages;
}

/** Where each message stands in a list of all; one that was sent from here may share its id with the mailbox's copy. */
const orders = new WeakMap<readonly IndexedMail[], Promise<LargeMap<number[]>>>();

async function orderOf(mails: readonly IndexedMail[]): Promise<LargeMap<number[]>> {
  const order = new LargeMap<number[]>();
  await eachInSteps(mails.entries(), ([at, { id }]) => order.get(id)?.push(at) ?? order.set(id, [at]));
  return order;
}

/** What the index knows of some messages, the newest first. */
async function indexed(app: App, ids: readonly string[]): Promise<IndexedMail[]> {
  const mails = await app.use(mailIndex).mails();
  const order = orders.get(mails) ?? orderOf(mails);
  orders.set(mails, order);
  const places = await order;
  return ids
    .flatMap((id) => places.get(id) ?? [])
    .toSorted((a, b) => a - b)
    .map((at) => mails[at]!);
}

/** The same in the order of their ids. */
export async function placesOf(app: App, ids: readonly string[]): Promise<IndexedMail[]> {
  const wanted = [...new Set(ids)];
  const found = new Map((await indexed(app, wanted)).map((place) => [place.id, place]));
  return wanted.flatMap((id) => found.get(id) ?? []);
}

/** Of all together, as they are stored. */
const mostPictureBytes = 4_000_000;

function inlineImagesOf(app: App, mail: AnyMail): InlineImage[] {
  let room = mostPictureBytes;
  return (mail.attachments ?? []).flatMap(({ cid, mime, size, inline = false }, at) => {
    const bytes = cid && mime.startsWith('image/') && size <= room && app.use(mailFiles).read(mail, at);
    if (!bytes) return [];
    room -= size;
    return { cid, mime, inline, b64: Buffer.concat([...bytes]).toString('base64') };
  });
}

/** A conversation of more is read from its newest end. */
const longestConversation = 200;

export const messageRoutes: Answered[] = [
  answer(readMessage, { id: z.string() }, async ({ id }, app) => {
    const [place] = await placesOf(app, [id]);
    const [message] = place ? await wholeMessages(app, [place], true) : [];
    const mail = place && app.store.get(place.tbl, id);
    return message && mail ? { ok: true, message: { ...message, inlineImgs: inlineImagesOf(app, mail) } } : noMail();
  }),
  answer(readMessages, { ids: z.array(z.string()) }, async ({ ids }, app) => ({
    ok: true,
    messages: await wholeMessages(app, await placesOf(app, ids), true),
  })),
  answer(readConversation, { id: z.string() }, async ({ id }, app) => {
    const threadOf = await app.use(conversations).threads();
    const places = (await indexed(app, threadOf(id))).filter((mail) => mail.id === id || mail.bok);
    const shown = places.filter((mail, at) => at < longestConversation || mail.id === id).reverse();
    if (!shown.length) return noMail();
    const messages = await wholeMessages(app, shown, false);
    return { ok: true, messages, lastSent: await lastSentTo(app, messages) };
  }),
  // The documents' own route knows how to hand out a file from outside so that nothing in it runs.
  answer(readAttachment, { id: z.string(), i: z.coerce.number().int().min(0) }, ({ id, i }) => {
    return new Reply(307, { location: request(mailFile, { emailId: id, idx: String(i) }).path }, '');
  }),
];
