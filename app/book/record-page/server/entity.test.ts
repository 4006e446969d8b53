import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { messageFiles } from '#mail/mailbox/server/door.ts';
import { customerStatus, overrideCustomer } from '../shared/customer.ts';
import { entitySignals } from '../shared/layout-routes.ts';
import { saveEml } from '../shared/report-routes.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}

test('an account is a customer by its running contracts and products, unless the user says otherwise', async () => {
  const app = await startApp();
  const contracts = tableName('contract');
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  const ask = (): Promise<unknown> => app.api(customerStatus, { companyId: 'c1' });
  expect(await ask()).toMatchObject({ isCustomer: false, auto: false, activeContracts: 0, override: '' });

  await app.store.put(contracts, { id: 'k1', companyId: 'c1', status: 'Renewed' });
  await app.store.put(contracts, { id: 'k2', companyId: 'c1', endDate: '2020-01-01' });
  await app.store.put(contracts, { id: 'k3', account: ' marsvik SEAFOOD ' });
  expect(await ask()).toMatchObject({ isCustomer: true, auto: true, activeContracts: 1 });
  await app.api(overrideCustomer, { companyId: 'c1', override: 'off' });
  expect(await ask()).toMatchObject({ isCustomer: false, auto: true, override: 'off' });

  await app.store.put('company', {
    id: 'c2',
    companyName: 'Other',
    ownedProducts: [{ name: 'Logger', canceledAt: '2026-01-01' }, { name: 'Probe' }],
  } as never);
  expect(await app.api(customerStatus, { companyId: 'c2' })).toMatchObject({ isCustomer: true, products: ['Probe'] });
});

test('a record’s head is told what its deals come to', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik', companyAddress: '1 Pier' });
  const deals = [
    ['Proposal', '$1,200', '2027-02-01'],
    ['Qualified', 800, '2027-01-15'],
    ['Closed Won', 5000, '2026-01-01'],
    ['Closed Lost', 70, '2026-01-01'],
  ] as const;
  for (const [at, [stage, amount, closeDate]] of deals.entries())
    await app.store.put('opportunity', { id: `d${at}`, companyId: 'c1', stage, amount, closeDate });
  const proposed = { id: 'd9', companyId: 'c1', stage: 'Proposal', amount: 52_000, closeDate: '2027-01-02', _pendingConfirm: true };
  await app.store.put('opportunity', proposed);
  expect(await app.api(entitySignals, { type: 'company', id: 'c1' })).toEqual({
    ok: true,
    address: true,
    openPipeline: 2000,
    wonValue: 5000,
    nextClose: '2027-01-15',
  });
  expect(await app.api(entitySignals, { type: 'company', id: 'gone' })).toEqual({ ok: true, address: false });
});

test('a saved mail stays in its folder, whatever its name says, and beside one of the same name', async () => {
  const app = await startApp();
  for (const filename of ['../../brief.eml', 'C:\\mail\\brief.eml', 'brief.eml'])
    expect(await app.api(saveEml, { filename, eml: filename })).toMatchObject({ ok: true });
  const files = readdirSync(join(app.dataDir, 'out'))
    .filter((name) => name.endsWith('.eml'))
    .toSorted();
  expect(files).toEqual(['brief (2).eml', 'brief (3).eml', 'brief.eml']);
  expect(readFileSync(join(app.dataDir, 'out', 'brief.eml'), 'utf8')).toBe('../../brief.eml');
  expect(await app.api(saveEml, { filename: '..', eml: 'x' })).toMatchObject({ ok: false });
});

test('a mail that is to be sent from its file has its pictures as parts, and keeps its people and its thread', async () => {
  const app = await startApp();
  const head = ['X-Unsent: 1', 'To: "Lee, Ann" <ann@x.io>', 'Bcc: bo@x.io', 'Message-ID: <own@x>', 'In-Reply-To: <theirs@x>'];
  const eml = [...head, 'Subject: Grüße', 'Content-Type: text/html; charset=utf-8', '', '<p>Hi<img src="data:image/png;base64,AAAA"></p>'];
  expect(await app.api(saveEml, { filename: 'a.eml', eml: eml.join('\r\n') })).toMatchObject({ ok: true });
  const saved = readFileSync(join(app.dataDir, 'out', 'a.eml'), 'utf8');
  const { headers, html, files } = app.use(messageFiles).read(Buffer.from(saved));
  expect(html).toMatch(/<img src="cid:/);
  expect(files).toMatchObject([{ mime: 'image/png', data: 'AAAA' }]);
  expect(['to', 'bcc', 'message-id', 'in-reply-to', 'subject', 'x-unsent'].map((name) => headers.get(name))).toEqual([
    '"Lee, Ann" <ann@x.io>',
    'bo@x.io',
    '<own@x>',
    '<theirs@x>',
    'Grüße',
    '1',
  ]);
});
