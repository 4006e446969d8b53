import { once } from 'node:events';
import { createServer, request } from 'node:http';
import { connect, type AddressInfo, type LookupFunction } from 'node:net';
import { _feedUrlOk, isPublicAddress } from './address.ts';
import { guardedLookup } from './outside.ts';

export interface PublicProxy extends AsyncDisposable {
  /** As a program's settings name a proxy. */
  address: string;
}

/** A proxy for a program that loads pages by itself, such as a browser: it leads to public addresses alone. */
export async function openPublicProxy(mayReach: (address: string) => boolean = isPublicAddress): Promise<PublicProxy> {
  const lookup: LookupFunction = guardedLookup(mayReach);
  const server = createServer((asked, answer) => {
    const refuse = (): void => void (answer.headersSent ? answer.destroy() : answer.writeHead(502).end());
    if (!_feedUrlOk(asked.url ?? '', mayReach)) return refuse();
    const { method, headers } = asked;
    const sent = request(asked.url ?? '', { method, headers, lookup }, (given) => {
      answer.writeHead(given.statusCode ?? 502, given.headers);
      given.on('error', refuse).pipe(answer);
    });
    asked.pipe(sent.on('error', refuse));
  });
  server.on('connect', ({ url = '' }, client, head) => {
    const site = URL.parse(`https://${url}`);
    if (!site || !_feedUrlOk(site.href, mayReach)) return void client.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    const there = connect({ host: site.hostname.replace(/^\[|\]$/g, ''), port: Number(site.port) || 443, lookup }, () => {
      client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      there.write(head);
      there.pipe(client).pipe(there);
    });
    there.on('error', () => client.destroy());
    client.on('error', () => there.destroy()).on('close', () => there.destroy());
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      server.close();
    },
  };
}
