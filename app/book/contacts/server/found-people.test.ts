import { expect, test } from 'vitest';
import { assistant, type Said } from '#ai/models/server/door.ts';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { mailReading } from '#mail/mailbox/server/door.ts';
import { extractContacts } from '../shared/found-people.ts';

test('people whom a note names and the account lacks wait for the user’s word, with the address they probably have', async () => {
  let said: Said = { ok: false, error: 'No AI is set up.' };
  const app = await startTestApp([...features, { services: [provide(assistant, () => ({ answer: () => said }))] }]);
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', companyUrl: 'harlow.example' });
  await app.store.put('contact', { id: 'p1', firstName: 'Robert', lastName: 'Kay', email: 'rkay@harlow.example', companyId: 'c1' });
  const scan = (companyId = 'c1') =>
    app.api(extractContacts, { text: 'Met Bob, Ann Lee and her manager', companyId, domain: '', entityType: 'company' });
  expect(await scan()).toMatchObject({ ok: false, error: 'No AI is set up.' });
  said = { ok: true, text: 'Nobody, I think.' };
  expect(await scan()).toMatchObject({ ok: false });

  // A firm's name is nobody's.
  await expect.poll(() => app.use(mailReading)._noteNotPersonSet().has('harlow')).toBe(true);
  const people = [
    { firstName: 'Harlow' },
    { firstName: 'Bob' },
    { name: 'Ann Lee', jobTitle: ' Buyer ', email: 'not given in the note' },
    { firstName: 'Ann' },
    { jobTitle: 'Manager' },
    { lastName: 'Kay' },
    { firstName: '', lastName: 'Möller', jobTitle: 'Head of purchasing' },
    null,
  ];
  said = { ok: true, text: `Here: ${JSON.stringify({ people })}` };
  const found = await scan();
  const ann = {
    firstName: 'Ann',
    lastName: 'Lee',
    jobTitle: 'Buyer',
    companyId: 'c1',
    company: 'Harlow',
    email: 'alee@harlow.example',
    emailGuessed: true,
    source: 'Note',
    _pendingConfirm: true,
  };
  const moller = { lastName: 'Möller', jobTitle: 'Head of purchasing', companyId: 'c1' };
  expect(found).toMatchObject({ ok: true, staged: [{ entityType: 'contact', record: ann }, { record: moller }] });
  // Until it is decided she is shown again, and not made again; whoever is like her is told each time.
  const { id } = app.store.findLite('contact', ['lastName']).find(({ lastName }) => lastName === 'Lee')!;
  await app.store.put('contact', { id: 'twin', firstName: 'Ann', lastName: 'Lee', company: 'Corvane' });
  expect(await scan()).toMatchObject({
    staged: [{ record: { ...ann, id }, duplicates: [{ id: 'twin' }] }, { record: moller }],
  });

  // A person whose account is not on file is filed under none.
  const [stray] = ((await scan('p9')) as Extract<typeof found, { ok: true }>).staged;
  expect(stray?.record).not.toHaveProperty('companyId');

  // Whoever has no account is no news in a note about themselves.
  await app.store.put('contact', { id: 'p2', firstName: 'Ann', lastName: 'Lee' });
  expect(await scan('p2')).toMatchObject({
    staged: [{ record: { firstName: 'Bob' } }, { record: { lastName: 'Kay' } }, { record: { lastName: 'Möller' } }],
  });
  await app.close();
});

test('who came in as a lead of the account is written to where they said, and not at a guess', async () => {
  const said: Said = { ok: true, text: JSON.stringify({ people: [{ name: 'Karl Berg' }, { name: 'Siri Berg' }] }) };
  const app = await startTestApp([...features, { services: [provide(assistant, () => ({ answer: () => said }))] }]);
  await app.store.put('company', { id: 'c1', companyName: 'Berg Meieri', companyUrl: 'berg.example' });
  await app.store.put('lead', { id: 'l1', firstName: 'Karl', lastName: 'Berg', company: 'Berg Meieri', email: 'kb@berg.example' });
  await app.store.put('lead', { id: 'l2', firstName: 'Siri', lastName: 'Berg', company: 'Harlow', email: 'siri@harlow.example' });
  const found = await app.api(extractContacts, { text: 'Met both Bergs', companyId: 'c1', domain: '', entityType: 'company' });
  const records = found.ok ? found.staged.map(({ record }) => [record['email'], record['emailGuessed']]) : [];
  expect(records).toEqual([
    ['kb@berg.example', undefined],
    ['siri.berg@berg.example', true],
  ]);
  await app.close();
});
