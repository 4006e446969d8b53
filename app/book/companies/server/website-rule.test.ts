import { expect, test, vi } from 'vitest';
import { answer } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { z } from 'zod';
import type { Company } from '../shared/company.ts';
import { companyLogo } from '../shared/logo.ts';
import { companies } from './index.ts';

const logo = {
  companyLogo: 'old.png',
  companyLogoFrom: 'site',
  companyLogoDomain: 'harlow.example',
  companyLogoTriedAt: 'then',
  companyLogoTriedDomain: 'harlow.example',
};
const both = { companyName: 'Harlow', companyUrl: 'https://www.harlow.example/', url: 'harlow.example', ...logo };

test('the two website fields of an account go together, and a site that moved gets its new logo', async () => {
  const fetched: string[] = [];
  const sent = z.object({ id: z.string(), fetch: z.coerce.number().pipe(z.literal(1)) });
  const logos = { routes: [answer(companyLogo, sent, ({ id }) => fetched.push(id))] };
  const app = await startTestApp([{ ...companies, ...logos }]);
  const cases: [title: string, before: Partial<Company>, sent: Partial<Company>, after: Partial<Company>, fetches: boolean][] = [
    [
      'the shown field moved',
      both,
      { companyUrl: 'harlow.test' },
      { url: 'harlow.test', companyLogo: 'old.png', companyLogoTriedAt: '', companyLogoTriedDomain: '' },
      true,
    ],
    [
      'only the older field was written',
      both,
      { url: 'http://harlow.test' },
      { companyUrl: 'http://harlow.test', companyLogoTriedAt: '' },
      true,
    ],
    ['a first site is no move', { companyName: 'Harlow' }, { companyUrl: 'harlow.test' }, { url: 'harlow.test' }, false],
    [
      'two that disagreed',
      { ...both, url: 'other.example' },
      { rating: 'A' },
      { url: 'https://www.harlow.example/', companyLogoTriedAt: 'then' },
      false,
    ],
    ['a logo by hand', both, { companyLogo: 'mine.png' }, { companyLogoFrom: 'user', companyLogoDomain: '' }, false],
  ];
  for (const [at, [title, before, sent, after, fetches]] of cases.entries()) {
    const id = `Comp-${at}`;
    await app.store.put('company', { id, ...before });
    await app.store.patch('company', id, sent);
    await vi.waitFor(() => expect(app.store.get('company', id), title).toMatchObject(after));
    if (fetches) await vi.waitFor(() => expect(fetched, title).toContain(id));
  }
  expect(fetched).toEqual(['Comp-0', 'Comp-1']);
  expect(app.lines).toContain('[company] Harlow: website is now harlow.test (was harlow.example); fetching its logo');

  const written = app.store.tableVersion('company');
  await app.store.patch('company', 'Comp-2', { companyUrl: 'https://www.harlow.test' });
  await app.store.put('company', { id: 'Comp-new', companyUrl: 'a.example', url: 'b.example' });
  await app.store.remove('company', 'Comp-1');
  await new Promise(setImmediate);
  expect(app.store.tableVersion('company')).toBe(written + 3);
  await app.close();
});

test('a site that is corrected while its logo is on the way moves both fields again', async () => {
  const { promise: atLast, resolve: arrive } = Promise.withResolvers<void>();
  const fetched: string[] = [];
  const logos = { routes: [answer(companyLogo, z.unknown(), async () => void (fetched.push('logo'), await atLast))] };
  const app = await startTestApp([{ ...companies, ...logos }]);
  await app.store.put('company', { id: 'Comp-1', ...both });
  await app.store.patch('company', 'Comp-1', { companyUrl: 'harlwo.test' });
  await vi.waitFor(() => expect(fetched).toHaveLength(1));
  await app.store.patch('company', 'Comp-1', { companyUrl: 'harlow.test' });
  await vi.waitFor(() => expect(fetched).toHaveLength(2));
  expect(app.store.get('company', 'Comp-1')).toMatchObject({ companyUrl: 'harlow.test', url: 'harlow.test' });
  arrive();
  await app.close();
});
