import { ImapFlow, type ImapFlowOptions } from 'imapflow';
import type { ImapOptions } from './accounts.ts';
import { SignInRefused } from '../sync/rail.ts';
import { _imapFailMsg, isPassing } from './refusal.ts';

/** A connection on which nothing comes for this long is given up. */
export const IDLE_MS = 60_000;

/** On a train, a line may neither carry anything nor break. */
const signInMs = 20_000;

/** Signs in; the caller closes the connection. A refusal fails with `SignInRefused`. */
export async function connect({ host, port, secure, user, pass }: ImapOptions, more: ImapFlowOptions = {}): Promise<ImapFlow> {
  const client = new ImapFlow({
    host,
    port,
    secure,
    // The password never crosses a line that anybody can read.
    ...(!secure && { doSTARTTLS: true }),
    auth: { user, pass },
    clientInfo: { name: 'zovira', version: false, vendor: false, 'support-url': false },
    connectionTimeout: signInMs,
    socketTimeout: IDLE_MS,
    disableAutoIdle: true,
    logger: false,
    ...more,
  });
  // What breaks the connection also fails the command that is under way.
  client.on('error', () => {});
  try {
    await client.connect();
    return client;
  } catch (error) {
    client.close();
    const { authenticationFailed, response, responseText, syscall } = error as {
      authenticationFailed?: boolean;
      response?: unknown;
      responseText?: string;
      syscall?: string;
    };
    // A server with several addresses fails with an error for each, and says nothing itself.
    if (syscall === 'connect' || error instanceof AggregateError)
      throw Object.assign(error as Error, { message: `No connection to ${host}` });
    if (!authenticationFailed) throw error;
    const said = responseText || (typeof response === 'string' ? response : '');
    throw new (isPassing(said) ? Error : SignInRefused)(_imapFailMsg(said, host));
  }
}

/** Does its work on a connection of its own, and closes it however the work ends. */
export async function withConnection<Result>(options: ImapOptions, work: (client: ImapFlow) => Promise<Result>): Promise<Result> {
  const client = await connect(options);
  try {
    return await work(client);
  } finally {
    await client.logout().catch(() => {});
    client.close();
  }
}
