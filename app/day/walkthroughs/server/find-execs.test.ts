import { expect, test } from 'vitest';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { addPeople, thinAccounts } from '../shared/find-execs.ts';

test('people who were found count once the user takes them in, here or on their account’s page', async () => {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'polar', companyName: 'Polar', companyUrl: 'https://www.polar.example/about' });
  const people = ['Ida', 'Ole', 'Eva'].map((firstName) => {
    const record = { id: firstName, firstName, companyId: 'polar', _pendingConfirm: true };
    return { entityId: firstName, record };
  });
  for (const { record } of people) await app.store.put('contact', record as object as Contact);
  const account = { id: 'polar', domain: 'polar.example' };
  expect(await app.api(thinAccounts, {})).toMatchObject({ companies: [{ ...account, contacts: 0 }], empty: 1 });
  await app.api(addPeople, { people: people.slice(0, 1) });
  expect(await app.api(addPeople, { people })).toMatchObject({
    parts: [
      { ok: true, text: '2 new contacts added, each on its account.' },
      { ok: null, text: '1 person on file already.' },
    ],
    added: 2,
    failed: 0,
  });
  expect(await app.api(thinAccounts, {})).toMatchObject({ companies: [{ ...account, contacts: 3 }], empty: 0 });
  expect(await app.api(addPeople, { people: [] })).toMatchObject({ parts: [{ ok: null, text: 'Nobody was ticked.' }] });
  await app.close();
});
