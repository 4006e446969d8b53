import { existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import type { SheetOffer } from '#core/shared/sheet-offer.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { features } from '#features.server.ts';
import { observeSheet, ownSheet, resolveSheet } from '../../shared/sheet-offer.ts';
import { judgeSheet } from './judge.ts';

const app = await startTestApp(features);
const folder = mkdtempSync(join(tmpdir(), 'zovira-sheets-'));
afterAll(async () => {
  await app.close();
  rmSync(folder, { recursive: true });
});

const judged = (text: string): unknown => {
  const [headers = [], ...rows] = text.split('\n').map((line) => line.split(','));
  const found = judgeSheet({ headers, rows });
  return found && [found.kind, found.companies.length, found.people.length];
};

test.each([
  ['First Name,Last name,Company,E-mail\nAnn,Lee,Acme,ann@acme.io\nBen,Lee,ACME ,ben@acme.io\nAnn,Lee,Acme,ANN@acme.io', ['both', 1, 2]],
  ['Name,Website\nAcme,acme.io\nBolt,bolt.io', ['companies', 2, 0]],
  ['Contact,Email\nAnn,ann@acme.io\nBen,ben@acme.io', ['people', 0, 2]],
  ['Date,Amount\n2026-01-01,12\n2026-01-02,13', undefined],
  ['Company,Email\nAcme,x@acme.io\n,', undefined],
  ['', undefined],
])('%j reads as %j', (text, expected) => expect(judged(text)).toEqual(expected));

test('a list is offered once, served by its offer alone, and offered again when the user opens it', async () => {
  const path = join(folder, 'Küche "Nord".csv');
  writeFileSync(path, 'Email,Company\nann@acme.io,Acme\nben@bolt.io,Bolt\n');
  await app.store.put('contact', { id: 'c1', email: 'ANN@acme.io' });
  const offered = async (source: string): Promise<unknown> => {
    const answer = await app.api(observeSheet, { path, source });
    return 'offered' in answer && answer.offered;
  };
  expect([await offered('folder'), await offered('folder'), await offered('shell')]).toEqual([true, false, true]);
  expect(await app.api(observeSheet, { path: 'relative.csv' })).toMatchObject({ offered: false });
  const id = app.store.getAll('sheet_offer')[0]?.id ?? '';
  const file = await app.request(`/api/sheet/file?id=${id}`);
  expect([file.headers.get('x-sheet-entity'), await file.text()]).toEqual(['contact', expect.stringContaining('ben@bolt.io')]);
  expect(decodeURIComponent(file.headers.get('content-disposition') ?? '')).toContain('Küche "Nord".csv');
  expect((await app.request(`/api/sheet/file?id=${encodeURIComponent(path)}`)).status).toBe(404);
  // A rule may have filed it by then.
  const at = { entityType: 'contact', entityId: 'c1', filename: 'list.csv', mimeType: 'text/csv' };
  await app.use(documentFiling).takeOver(at, path, { tidiedFrom: path });
  expect([existsSync(path), await (await app.request(`/api/sheet/file?id=${id}`)).text()]).toEqual([
    false,
    expect.stringContaining('ben@bolt.io'),
  ]);
  await app.api(resolveSheet, { id, status: 'dismissed' });
  expect(app.store.get('sheet_offer', id)?.status).toBe('dismissed');
});

test('a list that is worked on is offered once a day, and neither one that was declined nor an export of the app', async () => {
  const { now } = app;
  const path = join(folder, 'Route.csv');
  let rows = 'Email,Company\n';
  const saved = async (): Promise<unknown> => {
    rows += `a${rows.length}@acme.io,Acme\nb${rows.length}@bolt.io,Bolt\n`;
    writeFileSync(path, rows);
    const answer = await app.api(observeSheet, { path, source: 'folder' });
    return 'offered' in answer && answer.offered;
  };
  expect([await saved(), await saved()]).toEqual([true, false]);
  app.now = () => now() + 25 * 3_600_000;
  expect(await saved()).toBe(true);
  const { id = '' } = app.store.getAll('sheet_offer').findLast((offer) => offer.path === path) ?? {};
  await app.api(resolveSheet, { id, status: 'dismissed' });
  app.now = () => now() + 50 * 3_600_000;
  expect(await saved()).toBe(false);
  app.now = now;

  const exported = join(folder, 'Contacts.csv');
  writeFileSync(exported, `${rows}c@corr.io,Corr\n`);
  await app.api(ownSheet, { bytes: statSync(exported).size });
  expect(await app.api(observeSheet, { path: exported, source: 'folder' })).toMatchObject({ offered: false });
});

test('an offer counts as new what the import would make', async () => {
  await app.store.put('company', { id: 'o1', companyName: 'Harlow, Inc.' });
  await app.store.put('partner', { id: 'r1', name: 'Orr Trading' });
  const path = join(folder, 'firms.csv');
  writeFileSync(path, 'Company,Website\nHarlow,\nOrr Trading,\nTolland Ice,\n');
  const offers: SheetOffer[] = [];
  const { broadcast } = app;
  app.broadcast = (event) => void (event.type === 'sheet_offered' && offers.push(event.offer));
  await app.api(observeSheet, { path });
  app.broadcast = broadcast;
  expect(offers).toMatchObject([{ companies: 3, newCompanies: 1 }]);
});
