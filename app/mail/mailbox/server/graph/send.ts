import type { App } from '#core/server/app.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import type { Accepted, NotSent, OutgoingFile, OutgoingMessage } from '../../shared/outgoing.ts';
import { tokens } from '../door.ts';
import { compose } from '../send/compose.ts';
import { outcomeOf } from '../send/refusal.ts';
import { askGraph, type GraphAnswer, type GraphError } from './api.ts';

interface Recipient {
  emailAddress: { address: string };
}

type Letter = Omit<OutgoingMessage, 'from'>;

/** Sends through the connected Outlook, which names the sender itself. Fails when there is no connection or no answer. */
export async function _graphSend(app: App, message: Letter, leaving?: () => unknown): Promise<Accepted | NotSent> {
  // A sign-in that can't be renewed must fail before the message counts as leaving.
  await app.use(tokens)._graphToken();
  const isLarge = sizeOf(message) > mostAtOnce;
  const body = isLarge ? undefined : await bodyOf(message);
  let draft = '';
  try {
    if (isLarge) draft = await putDraft(app, message);
  } catch (error) {
    const { status, message: reason } = error as GraphError;
    if (!status) throw error;
    return { ok: false, error: reason, ...(status < 500 && outcomeOf(status)) };
  }
  await leaving?.();
  try {
    if (draft) await askGraph(app, 'POST', `${draft}/send`, undefined, 'Graph send');
    else await askGraph(app, 'POST', '/sendMail', body, 'Graph send');
    return { ok: true };
  } catch (error) {
    const { status, message: reason } = error as GraphError;
    if (!status) throw error;
    if (draft && status < 500) await discard(app, draft);
    return { ok: false, error: reason, ...outcomeOf(status) };
  }
}

/** Graph takes 4 MB in one request, the text and the names included. */
const mostAtOnce = 3_700_000;
/** In pieces of 320 KB, as Graph wants them. */
const pieceSize = 10 * 320 * 1024;

const sizeOf = ({ attachments = [], html = '', text = '' }: Letter): number =>
  attachments.reduce((sum, { data }) => sum + data.length, html.length + text.length);

const bodyOf = async (message: Letter): Promise<string | object> =>
  isBetterWhole(message) ? whole(message) : { message: graphMessage(message), saveToSentItems: true };

/** Puts a message that one request can't hold among the mailbox's drafts, and its files into it one by one. Gives its path. */
async function putDraft(app: App, { attachments = [], ...letter }: Letter): Promise<string> {
  const written = isBetterWhole(letter) ? await whole(letter) : graphMessage(letter);
  const { id = '' } = (await (await askGraph(app, 'POST', '/messages', written, 'Graph draft')).json()) as GraphAnswer;
  const draft = `/messages/${encodeURIComponent(id)}`;
  try {
    for (const file of attachments.filter(({ name, data }) => name && data))
      if (file.data.length < mostAtOnce) await askGraph(app, 'POST', `${draft}/attachments`, graphFile(file), 'Graph file');
      else await upload(app, draft, file);
    return draft;
  } catch (error) {
    await discard(app, draft);
    throw error;
  }
}

async function upload(app: App, draft: string, { name, mime, data, cid }: OutgoingFile): Promise<void> {
  const bytes = Buffer.from(data, 'base64');
  const item = { attachmentType: 'file', name, size: bytes.length, contentType: mime || anyFile, ...inline(cid) };
  const session = await askGraph(app, 'POST', `${draft}/attachments/createUploadSession`, { AttachmentItem: item }, 'Graph file');
  const { uploadUrl } = (await session.json()) as { uploadUrl: string };
  for (let at = 0; at < bytes.length; at += pieceSize) {
    const piece = bytes.subarray(at, at + pieceSize);
    const range = `bytes ${at}-${at + piece.length - 1}/${bytes.length}`;
    // The address is a ticket of its own, and takes no sign-in beside it.
    const { ok, status } = await app.fetch('Sending an email with its files through Outlook', uploadUrl, {
      method: 'PUT',
      headers: { 'content-range': range },
      body: piece,
    });
    if (!ok) throw Object.assign(new Error(`Outlook did not take “${name}” (HTTP ${status})`), { status });
  }
}

/** What can't be removed stays among Outlook's drafts, and nothing goes out by it. */
async function discard(app: App, draft: string): Promise<void> {
  await askGraph(app, 'DELETE', draft).catch((error: Error) => app.log(`[mail] a draft stayed in Outlook: ${error.message}`));
}

/** Files that travel in a whole message are encoded twice. */
const mostFiles = 2_000_000;

/** Graph's own form of a message has no place for a calendar, nor for the headers that keep an answer in its conversation. */
function isBetterWhole({ calendar, headers = {}, attachments = [] }: Letter): boolean {
  const size = attachments.reduce((sum, { data }) => sum + data.length, 0);
  return Boolean(calendar) || (Boolean(headers['In-Reply-To']) && size < mostFiles);
}

async function whole(message: Letter): Promise<string> {
  const mail = compose({ from: '', ...message });
  // The recipients are taken from the headers.
  mail.keepBcc = true;
  return (await mail.build()).toString('base64');
}

/** Stands in the place of a subject that was left out. */
export const noSubject = '(no subject)';

function graphMessage({ subject, html, text, to, cc = [], bcc = [], attachments = [] }: Letter): object {
  return {
    subject: subject || noSubject,
    body: html?.trim() ? { contentType: 'HTML', content: html } : { contentType: 'Text', content: text ?? '' },
    toRecipients: recipients(to),
    ...(cc.length && { ccRecipients: recipients(cc) }),
    ...(bcc.length && { bccRecipients: recipients(bcc) }),
    ...(attachments.length && { attachments: attachments.filter(({ name, data }) => name && data).map(graphFile) }),
  };
}

function recipients(lines: string[]): Recipient[] {
  return lines.flatMap(_emailHeaderAddrs).map(({ email }) => ({ emailAddress: { address: email } }));
}

const anyFile = 'application/octet-stream';
const inline = (cid?: string): object => (cid ? { contentId: cid, isInline: true } : {});

function graphFile({ name, mime, data, cid }: OutgoingFile): object {
  return {
    '@odata.type': '#microsoft.graph.fileAttachment',
    name,
    contentType: mime || anyFile,
    contentBytes: data,
    ...inline(cid),
  };
}
