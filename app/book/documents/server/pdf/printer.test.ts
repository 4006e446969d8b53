import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { makePdfPrinter } from './printer.ts';

test('a page is printed as it stands: nothing in it runs, loads or leads elsewhere', async () => {
  const asked: string[] = [];
  const elsewhere = createServer((req, res) => (asked.push(req.url ?? ''), res.end())).listen(0, '127.0.0.1');
  await once(elsewhere, 'listening');
  onTestFinished(() => void elsewhere.close());
  const there = `http://127.0.0.1:${(elsewhere.address() as AddressInfo).port}`;
  const page = `<!doctype html><meta http-equiv="refresh" content="0;url=${there}/refresh"><h1>Minutes</h1>
    <img src="${there}/img"><iframe src="${there}/frame"></iframe><script>fetch('${there}/script'); location = '${there}/gone'</script>`;
  const pdf = Buffer.from(await makePdfPrinter({ log: () => {} }).htmlToPdfBuffer(page));
  expect(pdf.subarray(0, 5).toString()).toBe('%PDF-');
  expect(asked).toEqual([]);
});
