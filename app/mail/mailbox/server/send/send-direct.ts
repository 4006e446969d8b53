import type { App } from '#core/server/app.ts';
import { isUnreached, reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { ownName } from '#core/shared/self.ts';
import {
  named,
  type Accepted,
  type Leaving,
  type MailToSend,
  type MailToWrite,
  type NotSent,
  type OutgoingMessage,
  type SendAnswer,
  type SendChoice,
  type SendMethod,
} from '../../shared/outgoing.ts';
import { connectedMailboxes } from '../../shared/mailbox-side.ts';
import { mailAccounts } from '../accounts.ts';
import { sendByGmail } from '../gmail/send.ts';
import { _graphSend } from '../graph/send.ts';
import { tellFeatures } from '../hooks.ts';
import { plainOf } from '../mime/strip-html.ts';
import { SignInRefused } from '../sync/rail.ts';
import { accountEmail } from './account-email.ts';
import { compose } from './compose.ts';
import { _inlineImagePrep } from './inline-images.ts';
import { _resolveSendMethod, wayOfMailbox } from './send-method.ts';
import { keepSentCopy } from './sent-copy.ts';
import { _smtpSend } from './smtp.ts';

/** `leaving` is awaited just before the message is handed over. */
type Transport = (
  app: App,
  message: OutgoingMessage,
  leaving: () => unknown,
  config: Config,
  account: string,
) => Promise<Accepted | NotSent>;

const noMailbox: NotSent = { ok: false, error: 'No mailbox is set up to send from. Save one under Mail accounts first.' };

const offline = { outcome: 'later', isOffline: true } as const;

const transports: Record<SendMethod, Transport> = {
  gmailapi: sendByGmail,
  graph: _graphSend,
  async smtp(app, message, leaving, config, account) {
    const login = mailAccounts(config, 'smtp').find(({ email }) => email === account);
    if (!login) return noMailbox;
    const answer = await _smtpSend(login.options, message, leaving);
    if (answer.ok && answer.messageId) void keepSentCopy(app, config, account, message, answer.messageId);
    return answer;
  },
};

/** Why a message must stay here; empty when it may go. */
export async function whyHeld(app: App, message: Pick<MailToSend, 'purpose' | 'to'>): Promise<string> {
  for (const hooks of app.gather('mail')) {
    const why = await hooks.whyHeld?.(message, app);
    if (why) return why;
  }
  return '';
}

/** The one way a message leaves from the user's own mailbox. What fails comes back as a sentence. */
export async function _sendEmailDirect(app: App, config: Config, asked: MailToSend): Promise<SendAnswer> {
  // Spam filters distrust a mail that is HTML alone.
  let message = asked.html && !asked.text && !asked.calendar ? { ...asked, text: plainOf(asked.html) } : asked;
  try {
    const error = await whyHeld(app, asked);
    if (error) return { ok: false, error, outcome: 'held' };
    for (const hooks of app.gather('mail')) message = (await hooks.beforeSend?.(message, app)) ?? message;
  } catch (error) {
    return { ok: false, error: reasonOf(error) };
  }
  const answer = await transmit(app, config, message);
  if (answer.ok) await tellFeatures(app, (hooks) => hooks.onSent?.(message, answer, app));
  return answer;
}

/** Outlook draws a letter that names no font in Times, and a long address would make one wider than a phone. */
function asDocument(html: string): string {
  if (/^\s*<(?:!doctype|html|body)\b/i.test(html)) return html;
  const look = 'font-family:Calibri,Arial,sans-serif;font-size:14px;overflow-wrap:anywhere';
  return `<!DOCTYPE html><html><head><meta charset="UTF-8"></head><body style="${look}">${html}</body></html>`;
}

function wayOf(config: Config, { method, fromAccount }: Leaving): SendChoice['method'] {
  return _resolveSendMethod(config, method || wayOfMailbox(config, fromAccount)).method;
}

/** The mailbox that a message will leave from, in lower case; empty when the settings name none. */
export function leavesFrom(config: Config, message: Leaving): string {
  return accountEmail(config, wayOf(config, message), message.fromAccount);
}

/** The mailboxes that mail can leave from, the usual one first. */
export function sendersOf(config: Config): string[] {
  const wanted = ['', ...connectedMailboxes(config), config.googleOAuth?.email];
  return [...new Set(wanted.map((fromAccount = '') => leavesFrom(config, { fromAccount })))].filter(Boolean);
}

async function transmit(app: App, config: Config, asked: MailToSend): Promise<SendAnswer> {
  const {
    method: _method,
    fromAccount: _fromAccount,
    fromName,
    purpose: _purpose,
    about: _about,
    tracked,
    track: _track,
    onLeaving,
    ...message
  } = asked;
  const method = wayOf(config, asked);
  if (!method) return noMailbox;
  if (!isTransport(method)) return { ok: false, error: `There is no way of sending called “${method}”.` };
  if (![...message.to, ...(message.cc ?? []), ...(message.bcc ?? [])].some(Boolean)) return { ok: false, error: 'No recipients' };

  const account = leavesFrom(config, asked);
  const from = message.from || named(account, fromName || ownName(config));
  let hasLeft = false;
  const leaving = async (): Promise<void> => {
    await onLeaving?.(asked);
    hasLeft = true;
  };
  try {
    const prepared = message.html ? await _inlineImagePrep(asDocument(message.html), message.attachments) : {};
    const answer = await transports[method](app, { ...message, ...prepared, from }, leaving, config, account);
    if (answer.ok) return { ...answer, via: method, from, accountEmail: account, ...(tracked && { trackId: tracked.token }) };
    return answer.outcome === 'unknown' && !hasLeft ? { ...answer, ...offline } : answer;
  } catch (error) {
    const isShut = error instanceof SignInRefused && { isShut: true };
    return { ok: false, error: reasonOf(error), ...(hasLeft && !isUnreached(error) ? { outcome: 'unknown' } : { ...offline, ...isShut }) };
  }
}

export async function asFile(config: Config, { method = '', fromAccount = '', fromName, ...message }: MailToWrite): Promise<string> {
  const account = leavesFrom(config, { method, fromAccount }) || config.userEmail;
  const from = message.from || (account ? named(account, fromName || ownName(config)) : '');
  const prepared = message.html ? await _inlineImagePrep(asDocument(message.html), message.attachments) : {};
  const text = message.text || plainOf(message.html ?? '');
  return String(await compose({ ...message, ...prepared, from, text, headers: { ...message.headers, 'X-Unsent': '1' } }).build());
}

function isTransport(method: string): method is SendMethod {
  return Object.hasOwn(transports, method);
}
