import { afterAll, expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { leadNews } from '../shared/news.ts';
import { leads } from './index.ts';

const app = await startTestApp([leads]);
afterAll(() => app.close());

test('a lead that came from outside is news once; one that the user entered or changed, or another CRM had, is none', async () => {
  expect(await app.api(leadNews, { since: '' })).toEqual({ ok: true, latest: '', items: [] });
  await app.store.put('lead', { id: 'l1', name: 'Typed' });
  await app.store.put('lead', { id: 'l0', name: 'Pulled' }, { actor: 'import' });
  await app.store.put('lead', { id: 'l2', email: 'dana@example.com', company: 'Marsvik', source: 'Web form' }, { actor: 'zone' });
  await app.store.patch('lead', 'l2', { name: 'Dana' }, { actor: 'system' });
  const answer = await app.api(leadNews, { since: '' });
  expect(answer).toMatchObject({ ok: true, items: [{ title: 'New lead: dana@example.com', sub: 'Marsvik · Web form', entityId: 'l2' }] });
  expect(await app.api(leadNews, { since: 'latest' in answer ? answer.latest : '' })).toMatchObject({ items: [] });
});
