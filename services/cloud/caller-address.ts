import type { IncomingMessage } from 'node:http';
import type { Cloud } from './cloud.ts';

const own = new Set(['127.0.0.1', '::1', '::ffff:127.0.0.1']);

/** Where a request came from. Behind a proxy on this machine, it is the last address that the header names: the proxy wrote that one. */
export function callerAddress({ headers, socket }: IncomingMessage, { address }: Pick<Cloud, 'address'>): string {
  const from = socket.remoteAddress ?? '';
  const isProxied = address.startsWith('https:') && own.has(from);
  return (
    (isProxied &&
      String(headers['x-forwarded-for'] ?? '')
        .split(',')
        .at(-1)
        ?.trim()) ||
    from
  );
}
