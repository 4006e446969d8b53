import type { ServerResponse } from 'node:http';
import type { ServerEvent } from '#core/shared/events.ts';

const heartbeatMs = 25_000;
/** A window that reads nothing any more, such as a sleeping one, connects again when it wakes. */
const mostWaiting = 1024 * 1024;
/** Longer than a page waits before it connects again, so that no reload and no short sleep counts as an end. */
const desertedMs = 20_000;

/** The open windows, each with one event stream. */
export interface EventStream {
  /** Makes an answer the stream of a window, until it closes. */
  join(res: ServerResponse): void;
  broadcast(event: ServerEvent): void;
  /** The number of open windows. */
  size(): number;
  /** Ends every stream, and with it the window, unless the server comes back: then the windows connect again. */
  end(comesBack?: boolean): void;
}

/** `onDeserted` is called when the last window closed and none came back. */
export function makeEventStream(onDeserted: () => void = () => {}): EventStream {
  const sseClients = new Set<ServerResponse>();
  let shutdown: NodeJS.Timeout | undefined;
  const broadcast = (event: ServerEvent): void => {
    const frame = `data: ${JSON.stringify(event)}\n\n`;
    for (const client of sseClients) {
      if (client.writableLength > mostWaiting) client.destroy();
      else client.write(frame);
    }
  };
  return {
    broadcast,
    size: () => sseClients.size,
    join(res) {
      clearTimeout(shutdown);
      res.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache', connection: 'close' });
      res.write(': open\n\n');
      sseClients.add(res);
      const heartbeat = setInterval(() => res.write(': beat\n\n'), heartbeatMs).unref();
      res.on('close', () => {
        clearInterval(heartbeat);
        sseClients.delete(res);
        if (!sseClients.size) shutdown = setTimeout(onDeserted, desertedMs).unref();
      });
    },
    end(comesBack) {
      if (!comesBack) broadcast({ type: 'server_shutdown' });
      for (const client of sseClients) client.end();
      clearTimeout(shutdown);
    },
  };
}
