import { connect, type Socket } from 'node:net';
import { Readable } from 'node:stream';
import { createTransport, type Transporter } from 'nodemailer';
import { reasonOf } from '#core/server/trouble.ts';
import type { Accepted, NotSent, OutgoingMessage } from '../../shared/outgoing.ts';
import type { MailLogin } from '../accounts.ts';
import { compose } from './compose.ts';
import { _smtpWhy } from './refusal.ts';

/** What nodemailer tells of a failure. */
export interface SmtpError extends Error {
  code?: string;
  /** The step that failed. */
  command?: string;
  /** The server's reply and its number. */
  response?: string;
  responseCode?: number;
  /** What the computer was asked for, where the server was not reached. */
  syscall?: string;
  rejectedErrors?: SmtpError[];
  recipient?: string;
}

const signInMs = 12_000;
/** A server may take its time to check a large message. */
const silentMs = 120_000;

type Reached = (error: Error | null, socket: { connection?: Socket }) => void;

/** Finds the server as the system does, which also knows the names of a VPN and of its own file of hosts. nodemailer asks the DNS alone. */
function reach(host: string, port: number, done: Reached): void {
  const connection = connect({ host, port });
  const late = setTimeout(() => connection.destroy(Object.assign(new Error('Connection timed out'), { code: 'ETIMEDOUT' })), signInMs);
  const fail = (error: Error): void => {
    clearTimeout(late);
    // With several addresses each has failed in its own way.
    done(error instanceof AggregateError ? (error.errors[0] as Error) : error, {});
  };
  connection.once('error', fail).once('connect', () => {
    clearTimeout(late);
    connection.off('error', fail);
    done(null, { connection });
  });
}

function open({ host, port, secure, user, pass }: MailLogin, more: { socketTimeout?: number; authMethod?: string } = {}): Transporter {
  return createTransport({
    host,
    port,
    secure,
    getSocket: (_, done: Reached) => reach(host, port, done),
    // Without an encrypted connection nothing is said, the password least of all.
    requireTLS: !secure,
    auth: { user, pass },
    name: 'localhost',
    connectionTimeout: signInMs,
    greetingTimeout: signInMs,
    socketTimeout: silentMs,
    ...more,
  });
}

/** Signs in and leaves again; nothing when that works. The server's first way to sign in is taken when `authMethod` names none. */
export async function trySignIn(server: MailLogin, authMethod: string = ''): Promise<SmtpError | undefined> {
  const transport = open(server, { socketTimeout: signInMs, ...(authMethod && { authMethod }) });
  try {
    await transport.verify();
    return undefined;
  } catch (error) {
    return error as SmtpError;
  } finally {
    transport.close();
  }
}

/** Sends one message through the user's mail server. */
export async function _smtpSend(server: MailLogin, message: OutgoingMessage, leaving?: () => unknown): Promise<Accepted | NotSent> {
  const transport = open(server);
  // A server takes a message only with its end, which is read when all before it has been written to the connection.
  async function* untilLeaving(source: Readable): AsyncIterable<unknown> {
    yield* source;
    await leaving?.();
  }
  transport.use('stream', (mail, done) => {
    mail.message.processFunc((source) => Readable.from(untilLeaving(source), { objectMode: false }));
    done();
  });
  try {
    const mail = compose(message);
    const messageId = mail.messageId();
    const { rejectedErrors = [] } = await transport.sendMail({ envelope: mail.getEnvelope(), raw: mail.createReadStream() });
    const refused = (rejectedErrors as SmtpError[]).map(({ recipient = '', response = '' }) => ({
      address: recipient,
      reason: response,
      isDeadAddress: deadAddress.test(response),
    }));
    return { ok: true, messageId, ...(refused.length && { refused }) };
  } catch (error) {
    return { ok: false, error: whyNot(error as SmtpError, server.host), ...outcomeOf(error as SmtpError) };
  } finally {
    transport.close();
  }
}

const isSignIn = ({ command = '', responseCode }: SmtpError): boolean => command.startsWith('AUTH') || responseCode === 530;

/** Other refusals of a recipient speak of the sender: of a limit, a right, a list. */
const deadAddress = /\b5\.1\.(?:[1236]|10)\b|user unknown|unknown user|no such (?:user|recipient|mailbox)|user not found/i;

/** The mailbox has sent as much as its provider lets it send for now. A recipient's full mailbox is another matter. */
const overLimit = /\b5\.(?:4\.5|1\.90|7\.23[236])\b|submissionquota|(?:sending|hourly|daily|rate) (?:limit|quota)|emails per hour/i;

function outcomeOf(error: SmtpError): Pick<NotSent, 'outcome' | 'isOffline' | 'isShut' | 'isDeadAddress'> {
  const { code, responseCode = 0 } = error;
  if (responseCode >= 500 && isSignIn(error)) return { outcome: 'later', isOffline: true, isShut: true };
  if (responseCode >= 500 && overLimit.test(error.response ?? '')) return { outcome: 'later', isOffline: true, isShut: true };
  if (responseCode >= 500 && error.command === 'RCPT TO' && deadAddress.test(error.response ?? '')) return { isDeadAddress: true };
  if (responseCode >= 500 || (code === 'EENVELOPE' && !responseCode)) return {};
  return responseCode ? { outcome: 'later', isOffline: code !== 'EENVELOPE' && code !== 'EMESSAGE' } : { outcome: 'unknown' };
}

const throttled = new Set([421, 452, 454]);

/** The sentence that the user sees. */
export function whyNot(error: SmtpError, host: string): string {
  const { code, response = '', responseCode = 0 } = error;
  if (code === 'ETLS') return `${host} offers no encrypted connection that can be trusted, so nothing was sent to it: ${reasonOf(error)}`;
  if (code === 'ETIMEDOUT') return 'Connection timed out';
  if (error.syscall === 'connect') return `No connection to ${host}`;
  if (!responseCode) return reasonOf(error);
  if (isSignIn(error) || throttled.has(responseCode)) return _smtpWhy(String(responseCode), response, host);
  return `The mail server refused the message: ${response.replace(/\s+/g, ' ').trim()}`;
}
