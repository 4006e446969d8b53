import type { ServerResponse } from 'node:http';
import type { ServerEvent } from '#core/shared/events.ts';

const heartbeatMs = 25_000;

/** The open windows, each with one event stream. */
export interface EventStream {
  /** Makes an answer the stream of a window, until it closes. */
  join(res: ServerResponse): void;
  broadcast(event: ServerEvent): void;
  /** The number of open windows. */
  size(): number;
  /** Tells every window that the server stops. */
  end(): void;
}

/** `onLast` is called when the last window has closed, and gives what to do when one is back. */
export function makeEventStream(onLast: () => () => void = () => () => {}): EventStream {
  const sseClients = new Set<ServerResponse>();
  let onReturn = (): void => {};
  const broadcast = (event: ServerEvent): void => {
    const frame = `data: ${JSON.stringify(event)}\n\n`;
    for (const client of sseClients) client.write(frame);
  };
  return {
    broadcast,
    size: () => sseClients.size,
    join(res) {
      onReturn();
      res.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache', connection: 'close' });
      res.write(': open\n\n');
      sseClients.add(res);
      const heartbeat = setInterval(() => res.write(': beat\n\n'), heartbeatMs).unref();
      res.on('close', () => {
        clearInterval(heartbeat);
        sseClients.delete(res);
        if (!sseClients.size) onReturn = onLast();
      });
    },
    end() {
      broadcast({ type: 'server_shutdown' });
      for (const client of sseClients) client.end();
    },
  };
}
