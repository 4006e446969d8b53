import { spawn } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import type { Duplex, Readable } from 'node:stream';
import type { CDPSession } from 'playwright-core';

/** A conversation with the browser, or with one page of it. */
export type Session = Pick<CDPSession, 'send' | 'on'>;

export interface Browser extends Session {
  session(id: string): Session;
  ended: Promise<unknown>;
}

interface Waiting {
  done(result: never): void;
  failed(error: Error): void;
}
interface Message {
  id?: number;
  method?: string;
  params?: object;
  sessionId?: string;
  result?: never;
  error?: { message: string };
}

const gone = 'the browser that shows the app has ended';

/** Starts the browser and speaks to it over a pipe, which no other program can join. It ends with the pipe. */
export function startBrowser(program: string, flags: string[]): Browser {
  // In a process group of its own, so that Ctrl-C in the terminal leaves the end to the shell.
  const child = spawn(program, ['--remote-debugging-pipe', ...flags], {
    detached: true,
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  const [commands, messages] = [child.stdio[3] as Duplex, child.stdio[4] as Readable];
  const heard = new Map<string, EventEmitter>();
  const waiting = new Map<number, Waiting>();
  let [sent, isOver] = [0, false];

  const listeners = (id = ''): EventEmitter => {
    const known = heard.get(id) ?? new EventEmitter().setMaxListeners(0);
    heard.set(id, known);
    return known;
  };
  const take = ({ id, method = '', params, sessionId, result, error }: Message): void => {
    if (id === undefined) return void listeners(sessionId).emit(method, params);
    const asked = waiting.get(id);
    waiting.delete(id);
    if (error) asked?.failed(new Error(error.message));
    else asked?.done(result as never);
  };
  readMessages(messages, take);
  commands.on('error', () => {});
  const ended = Promise.race([once(child, 'exit'), once(child, 'error')]).then(() => {
    isOver = true;
    for (const asked of waiting.values()) asked.failed(new Error(gone));
    waiting.clear();
  });

  const session = (sessionId?: string): Session => {
    const send = (method: string, params?: object): Promise<never> =>
      new Promise((done, failed) => {
        if (isOver) return failed(new Error(gone));
        waiting.set(++sent, { done, failed });
        commands.write(`${JSON.stringify({ id: sent, method, params, sessionId })}\0`);
      });
    const own: Session = {
      send: send as CDPSession['send'],
      on(event: string | symbol, listener: (...given: never[]) => void) {
        listeners(sessionId).on(event, listener as () => void);
        return own as unknown as CDPSession;
      },
    };
    return own;
  };
  return { ...session(), session, ended };
}

/** For what may be sent too late, to a page that is gone: its failure means nothing. */
export function unheard(sent: Promise<unknown>): void {
  sent.catch(() => {});
}

/** Messages are JSON texts that end with a null character. */
function readMessages(stream: Readable, take: (message: Message) => void): void {
  let rest: string[] = [];
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    const [first = '', ...more] = chunk.split('\0');
    rest.push(first);
    for (const next of more) {
      take(JSON.parse(rest.join('')) as Message);
      rest = [next];
    }
  });
}
