import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { accountBrief, allowFact, pruneBrief } from '../../shared/account-brief.ts';

test('an obsolete fact leaves every list of the brief, whatever its source, until it is allowed again', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('account_brief', {
    id: 'brief_co-1',
    priorities: ['Ship to Ilwaco [note]', 'Cold chain'],
    tech: ['Ship to Ilwaco'],
    risks: ['ship to Ilwaco [email]'],
    suppressed: ['Old'],
  });
  const fact = 'Ship to Ilwaco [note]';
  expect(await app.api(pruneBrief, { companyId: 'co-1', fact })).toEqual({ ok: true });
  expect(await app.api(accountBrief, { companyId: 'co-1' })).toMatchObject({
    brief: { priorities: ['Cold chain'], tech: [], risks: [], suppressed: ['Old', fact] },
  });
  expect(await app.api(allowFact, { companyId: 'co-1', fact: 'Ship to Ilwaco' })).toEqual({ ok: true });
  expect(await app.api(accountBrief, { companyId: 'co-1' })).toMatchObject({ brief: { suppressed: ['Old'] } });
  expect(await app.api(pruneBrief, { companyId: 'none', fact: 'x' })).toMatchObject({ ok: false });
});

test('a brief tells of people as their contacts have it by now, and not of who left', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const at = { companyId: (await app.store.put('company', { id: 'co-1', companyName: 'Marsvik' })).id };
  const leftCompanyAt = '2026-12-01T10:00:00.000Z';
  // Dana was reactivated: a mail had said of somebody else that they left.
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Castell', jobTitle: 'Plant director', leftCompanyAt, ...at });
  await app.store.put('contact', { id: 'ruth', firstName: 'Ruth', lastName: 'Solheim', status: 'inactive', ...at });
  const title = 'Purchasing';
  const people = ['Dana castell', 'Ruth Solheim', 'Ivo Lund'].map((name) => ({ name, title }));
  await app.store.put('account_brief', { id: 'brief_co-1', people });
  expect(await app.api(accountBrief, at)).toMatchObject({
    brief: {
      people: [
        { name: 'Dana Castell', title: 'Plant director' },
        { name: 'Ivo Lund', title },
      ],
    },
  });
});
