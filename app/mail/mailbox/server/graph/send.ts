import type { App } from '#core/server/app.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import type { Accepted, NotSent, OutgoingFile, OutgoingMessage } from '../../shared/outgoing.ts';
import { tokens } from '../door.ts';
import { compose } from '../send/compose.ts';
import { outcomeOf } from '../send/refusal.ts';
import { askGraph, type GraphError } from './api.ts';

interface Recipient {
  emailAddress: { address: string };
}

/** Sends through the connected Outlook, which names the sender itself. Fails when there is no connection or no answer. */
export async function _graphSend(app: App, message: Omit<OutgoingMessage, 'from'>, leaving?: () => unknown): Promise<Accepted | NotSent> {
  // A sign-in that can't be renewed must fail before the message counts as leaving.
  await app.use(tokens)._graphToken();
  const body = isBetterWhole(message) ? await whole(message) : { message: graphMessage(message), saveToSentItems: true };
  await leaving?.();
  try {
    await askGraph(app, 'POST', '/sendMail', body, 'Graph send');
    return { ok: true };
  } catch (error) {
    const { status, message: reason } = error as GraphError;
    if (!status) throw error;
    return { ok: false, error: reason, ...outcomeOf(status) };
  }
}

/** Graph takes 4 MB, and files that travel in a whole message are encoded twice. */
const mostFiles = 2_000_000;

/** Graph's own form of a message has no place for a calendar, nor for the headers that keep an answer in its conversation. */
function isBetterWhole({ calendar, headers = {}, attachments = [] }: Omit<OutgoingMessage, 'from'>): boolean {
  const size = attachments.reduce((sum, { data }) => sum + data.length, 0);
  return Boolean(calendar) || (Boolean(headers['In-Reply-To']) && size < mostFiles);
}

async function whole(message: Omit<OutgoingMessage, 'from'>): Promise<string> {
  const mail = compose({ from: '', ...message });
  // The recipients are taken from the headers.
  mail.keepBcc = true;
  return (await mail.build()).toString('base64');
}

function graphMessage({ subject, html, text, to, cc = [], bcc = [], attachments = [] }: Omit<OutgoingMessage, 'from'>): object {
  return {
    subject: subject || '(no subject)',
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

function graphFile({ name, mime, data, cid }: OutgoingFile): object {
  return {
    '@odata.type': '#microsoft.graph.fileAttachment',
    name,
    contentType: mime || 'application/octet-stream',
    contentBytes: data,
    ...(cid && { contentId: cid, isInline: true }),
  };
}
