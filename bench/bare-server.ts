import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { usedTime } from './processor.ts';

// The floor: the same texts, from the same file, with nothing around them.
const db = new Database(join(process.env['ZOVIRA_DATA_DIR'] ?? '', 'out/storage/zovira.db'), { readonly: true });
const all = db.prepare<[], Buffer>('SELECT CAST(data AS BLOB) FROM company ORDER BY rowid').pluck();
const record = db.prepare<[string], string>('SELECT data FROM company WHERE id = ?').pluck().get('company-1') ?? '';
const one = `{"ok":true,"record":${record}}`;

function writeAll(res: ServerResponse): void {
  let pieces: Buffer[] = [];
  for (const data of all.iterate()) {
    pieces.push(data);
    if (pieces.length < 100) continue;
    res.write(Buffer.concat(pieces));
    pieces = [];
  }
  res.end(Buffer.concat(pieces));
}

const server = createServer((req, res) => {
  if (req.url === '/all') return writeAll(res.writeHead(200, { 'content-type': 'application/json' }));
  const text = req.url === '/clock' ? String(usedTime()) : one;
  res.writeHead(200, { 'content-type': 'application/json', 'content-length': Buffer.byteLength(text) }).end(text);
});
server.listen(0, '127.0.0.1', () => console.log(`[server] http://127.0.0.1:${(server.address() as AddressInfo).port} after 0 ms`));
