import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { PageSize } from '../door.ts';

/** The page is all that there is: no script, no form, no way to another address or to a file of this computer. */
const policy = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:; sandbox";

/** For a page that names no paper of its own. */
function paper(size?: PageSize): string {
  const isGiven = size && Number(size.width) > 0 && Number(size.height) > 0;
  const rule = isGiven ? `size: ${Number(size.width)}in ${Number(size.height)}in; margin: 0` : 'size: A4; margin: 20mm 15mm';
  return `<style>@page { ${rule} } html { print-color-adjust: exact }</style>`;
}

export interface ShownPage extends AsyncDisposable {
  address: string;
}

/** Shows a page at an address of its own for as long as a printer needs it. */
export async function showPage(html: string, size?: PageSize): Promise<ShownPage> {
  const path = `/${randomUUID()}`;
  const onPaper = html.replace(/^\s*(<!doctype[^>]*>)?/i, `$&${paper(size)}`);
  const server = createServer(({ url }, answer) => {
    if (url !== path) return void answer.writeHead(404).end();
    answer.writeHead(200, { 'content-type': 'text/html; charset=utf-8', 'content-security-policy': policy }).end(onPaper);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      server.close();
    },
  };
}
