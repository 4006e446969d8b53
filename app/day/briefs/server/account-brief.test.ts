import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { accountBrief, pruneBrief } from '../shared/account-brief.ts';

test('an obsolete fact leaves every list of the brief and is remembered', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('account_brief', {
    id: 'co-1',
    priorities: ['Ship to Ilwaco [note]', 'Cold chain'],
    risks: ['ship to Ilwaco (note)'],
    suppressed: ['Old'],
  });
  expect(await app.api(pruneBrief, { companyId: 'co-1', fact: 'Ship to Ilwaco [note]' })).toEqual({ ok: true });
  expect(await app.api(accountBrief, { companyId: 'co-1' })).toMatchObject({
    brief: { priorities: ['Cold chain'], risks: [], suppressed: ['Old', 'Ship to Ilwaco [note]'] },
  });
  expect(await app.api(pruneBrief, { companyId: 'none', fact: 'x' })).toMatchObject({ ok: false });
});
