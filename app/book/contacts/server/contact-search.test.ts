import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';

test('finds people by name, address or company, those named so first', async () => {
  const app = await startTestApp(features);
  await app.store.put('contact', { id: 'p1', firstName: 'Tomas', lastName: 'Whitlock', company: 'Marsvik Seafood' });
  await app.store.put('contact', { id: 'p2', firstName: 'Dana', lastName: 'Castell', email: 'dana@marsvik.example' });
  await app.store.put('contact', { id: 'p3', firstName: 'Mars', lastName: 'Partner', partnerId: 'x1' });
  const ids = async (query: string): Promise<string[]> => {
    const { contacts: found } = (await (await app.request(`/api/allcontacts?${query}`)).json()) as { contacts: { id: string }[] };
    return found.map(({ id }) => id);
  };
  expect(await ids('page=1&q=MARS&state=&sort=name')).toEqual(['p2', 'p1']);
  expect(await ids('page=1&q=mars&includePartner=1')).toEqual(['p3', 'p2', 'p1']);
  // A quote for one account must not be offered somebody of another first.
  await app.store.patch('contact', 'p1', { companyId: 'c1' });
  expect(await ids('q=mars&includePartner=1&account=c1')).toEqual(['p1', 'p3', 'p2']);
  expect(await ids('page=2&pageSize=1&q=')).toEqual(['p1']);
  expect(await ids('pageSize=1&q=mars&includePartner=1&withEmail=1')).toEqual(['p2']);
  await app.store.put('contact', { id: 'p4', firstName: 'José', lastName: 'Ñúñez' });
  expect([await ids('q=jose+nunez'), await ids(`q=${encodeURIComponent('ÑÚÑ')}`)]).toEqual([['p4'], ['p4']]);
  await app.store.patch('contact', 'p1', { mobile: '+49 (0)30 555 0148' });
  const typed = ['whitlock, tomas', '"tomas" marsvik', '030 5550148', '+49305550148', '5550149', '555'];
  expect(await Promise.all(typed.map((q) => ids(`q=${encodeURIComponent(q)}`)))).toEqual([['p1'], ['p1'], ['p1'], ['p1'], [], []]);
  expect(await ids('q=mars%20-tomas')).toEqual(['p2']);
  expect(await ids(`q=${encodeURIComponent('Dana Castell <dana@marsvik.example>')}`)).toEqual(['p2']);
  for (const one of ['Mr. Whitlock', 'T. Whitlock', 'Tomas Whitlock (Marsvik)', 'Tomas Whitlock | Marsvik'])
    expect([one, await ids(`q=${encodeURIComponent(one)}`)]).toEqual([one, ['p1']]);
  await app.close();
});
