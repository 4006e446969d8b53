import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { siteForms } from './door.ts';
import { formTarget, notesFor, parse } from './site-forms.ts';

test.for([
  ['SITE FORM: club_join - Join the team', { kind: 'club_join', title: 'Join the team', source: 'website · join' }],
  ['SITE FORM: newsletter · Sign up', { kind: 'contact', title: 'Sign up', source: 'website' }],
  ['SITE FORM: club_join ·', { kind: 'club_join', title: 'Join form' }],
  ['SITE FORM: constructor · x', { kind: 'contact' }],
  [`SITE FORM: contact · ${'t'.repeat(200)}\r\n\r\n${'m'.repeat(2000)}`, { title: 't'.repeat(140), message: 'm'.repeat(1800) }],
  ['SITE FORM: contact · x\nA: 1\n\nB: 2', { fields: new Map([['A', '1']]), message: 'B: 2' }],
  ['SITE FORM: contact · x\nA: 1\nA: 2\n2nd: 3\nB: 4', { fields: new Map([['A', '2']]), message: '2nd: 3\nB: 4' }],
  [
    `SITE FORM: contact · x\nA: ${'v'.repeat(600)}\n${'L'.repeat(42)}: 1`,
    { fields: new Map([['A', 'v'.repeat(500)]]), message: `${'L'.repeat(42)}: 1` },
  ],
] as const)('a site form is read from its message: %s', ([message, read]) => {
  expect(parse(message)).toMatchObject(read);
});

test('any other message is none, and the notes say where the form was sent from', () => {
  expect([parse('Hello'), parse('\nSITE FORM: contact · x'), parse(undefined)]).toEqual([undefined, undefined, undefined]);
  const form = parse('SITE FORM: contact · Write to us\nBudget: 5\n\nHello')!;
  expect(notesFor(form, {})).toBe('Budget: 5\n\nHello\n\n———\nSent from the website: Write to us');
  expect(notesFor(form, { p: '/contact/', r: 'https://e.org' })).toMatch(/Write to us · \/contact\/ · came from https:\/\/e\.org$/);
});

test('forms post with a key of the right form, beside the address from which leads are pulled', () => {
  const key = `lf_${'0a'.repeat(12)}`;
  expect(formTarget({ leadFormKey: key, leadsPullUrl: ' https://leads.example/pull ' })).toEqual({
    key,
    submitUrl: 'https://leads.example/submit',
  });
  expect(formTarget({ leadFormKey: 'lf_1' })).toEqual({ key: '', submitUrl: '' });
});

test('who joins a club becomes a lead, a contact and a member, once', async () => {
  const app = await startTestApp(features);
  const message = 'SITE FORM: club_join · Join the team\nJoining as: A youth rider\nRider name: Mia Stone\n\nShe loves hills';
  const { formLanded } = app.use(siteForms);
  for (const id of ['lead1', 'lead2']) {
    const lead = await app.store.put('lead', { id, name: 'Ada Stone', email: 'Ada@example.com', notes: message });
    expect(await formLanded(lead, { message, p: '/join/' })).toBe(true);
  }
  expect(app.store.get('lead', 'lead1')).toMatchObject({ source: 'website · join', notes: expect.stringContaining('She loves hills') });
  const [contact, ...others] = app.store.getAll('contact');
  expect(contact).toMatchObject({ firstName: 'Ada', lastName: 'Stone', email: 'ada@example.com' });
  expect(others).toEqual([]);
  const members = app.store.getAll('club_member');
  expect(members).toMatchObject([{ name: 'Mia Stone', role: 'Youth rider', status: 'Interested', contact: 'Ada Stone' }]);
  expect(app.store.getLinked(contact!.id).toSorted()).toEqual([members[0]!.id, 'lead1', 'lead2'].toSorted());
  // Who left comes back, signed up by one of two parents.
  await app.store.patch('club_member', members[0]!.id, { status: 'Left', contact: 'Ben Stone, Ada Stone' });
  await formLanded(app.store.get('lead', 'lead2')!, { message });
  expect(app.store.getAll('club_member')).toMatchObject([{ id: members[0]!.id, status: 'Interested' }]);
  // Families share an address, and each parent signs the child up.
  await app.store.patch('club_member', members[0]!.id, { contact: 'Ada Stone' });
  const father = await app.store.put('lead', { id: 'lead4', name: 'Ben Stone', email: 'ada@example.com', notes: message });
  await formLanded(father, { message });
  expect(app.store.getAll('contact').map(({ firstName }) => firstName)).toEqual(['Ada', 'Ben']);
  expect(app.store.getAll('club_member')).toHaveLength(1);
  const other = await app.store.put('lead', { id: 'lead3', name: 'Bo', notes: 'Hello' });
  expect(await formLanded(other, { message: 'Hello' })).toBe(false);
  await app.close();
});
