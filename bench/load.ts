import { connect } from 'node:net';

export interface Target {
  address: string;
  key?: string;
}

function requestText({ address, key = '' }: Target): string {
  const { host, pathname } = new URL(address);
  return `GET ${pathname} HTTP/1.1\r\nHost: ${host}\r\nx-zv-key: ${key}\r\n\r\n`;
}

/** The length of a whole answer, head included; every answer of one target is as long. */
async function answerLength(target: Target): Promise<number> {
  return new Promise((known, failed) => {
    const { hostname, port } = new URL(target.address);
    const socket = connect(Number(port), hostname, () => socket.write(requestText(target)));
    let text = '';
    socket
      .setEncoding('latin1')
      .on('error', failed)
      .on('data', (piece) => {
        text += piece;
        const head = text.indexOf('\r\n\r\n') + 4;
        const length = Number(/content-length: (\d+)/i.exec(text)?.[1]);
        if (head < 4 || text.length < head + length) return;
        socket.destroy();
        if (text.startsWith('HTTP/1.1 200') && length) known(head + length);
        else failed(new Error(text));
      });
  });
}

/** Asks on 32 connections for a while; gives the number of answers. The client only counts bytes, so that it is never the slower of the two. */
async function askFor(ms: number, target: Target, length: number): Promise<number> {
  const text = requestText(target);
  const { hostname, port } = new URL(target.address);
  const until = performance.now() + ms;
  const counts = Array.from(
    { length: 32 },
    () =>
      new Promise<number>((done, failed) => {
        let bytes = 0;
        const socket = connect(Number(port), hostname, () => socket.write(text));
        socket
          .setNoDelay()
          .on('error', failed)
          .on('data', (piece) => {
            bytes += piece.length;
            if (bytes % length) return;
            if (performance.now() < until) socket.write(text);
            else {
              socket.destroy();
              done(bytes / length);
            }
          });
      }),
  );
  return (await Promise.all(counts)).reduce((sum, count) => sum + count, 0);
}

/**
 * Requests that a server answers in a second of its processor's time: on a quiet machine its requests a second, and the
 * same on a busy one. The server tells the time it has used, in microseconds, at `clock`.
 */
export async function requestsPerSecond(target: Target, clock: string): Promise<number> {
  const used = async (): Promise<number> => Number(await (await fetch(clock, { headers: { 'x-zv-key': target.key ?? '' } })).text());
  const length = await answerLength(target);
  const before = await used();
  const answered = await askFor(1000, target, length);
  return (answered / ((await used()) - before)) * 1e6;
}
