import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { contactAddress, suggestAddresses, type AddressChange } from '../../shared/address-routes.ts';
import type { Contact } from '../../shared/contact.ts';
import { changeAddresses, mergeGuesses } from './answer-addresses.ts';
import { _buildEmailCandidates, _inferAccountEmailProfile, makeResolveAcctDomain } from './guesses.ts';

const addresses = (list: readonly { address: string }[]): string[] => list.map(({ address }) => address);

test('a person’s likely addresses are made of the names there are, the account’s own way first', () => {
  const candidates = _buildEmailCandidates('Øystein', "O'Neill Grøn", 'harlow.example', 'flast');
  expect(candidates.filter(({ address }) => !address.includes('oe')).slice(0, 2)).toEqual([
    { address: 'ooneillgron@harlow.example', convention: 'flast', label: 'F + Last', deliverable: 'unknown' },
    { address: 'oystein.oneillgron@harlow.example', convention: 'first.last', label: 'First.Last', deliverable: 'unknown' },
  ]);
  expect(addresses(_buildEmailCandidates('', 'Lee', 'x.example'))).toEqual(['lee@x.example']);
  expect(addresses(_buildEmailCandidates('J', 'Lee', 'x.example')).filter((address) => address === 'jlee@x.example')).toHaveLength(1);
  expect([_buildEmailCandidates('', ' ', 'x.example'), _buildEmailCandidates('Ann', 'Lee', '')]).toEqual([[], []]);
});

test('an umlaut is written out as firms do it, and what lists add to a name is left out', () => {
  const [first, second] = addresses(_buildEmailCandidates('Dr. Jürgen', 'Müller', 'lindner.de'));
  expect([first, second]).toEqual(['juergen.mueller@lindner.de', 'jurgen.muller@lindner.de']);
  expect(addresses(_buildEmailCandidates('Åsa', 'Söderberg', 'norr.se'))[0]).toBe('asa.soderberg@norr.se');
  expect(addresses(_buildEmailCandidates('John P.', 'Smith Jr.', 'x.example'))[0]).toBe('john.smith@x.example');
  expect(addresses(_buildEmailCandidates('Robert (Bob)', 'Smith (Berlin)', 'x.example'))[0]).toBe('robert.smith@x.example');
  expect(addresses(_buildEmailCandidates('Ann Lee', '', 'x.example'))[0]).toBe('ann.lee@x.example');
  expect(addresses(_buildEmailCandidates('Işıl', 'Yıldız', 'x.example'))[0]).toBe('isil.yildiz@x.example');
  expect(addresses(_buildEmailCandidates('Ann', 'n/a', 'x.example'))).toEqual(['ann@x.example']);
  const colleague = { firstName: 'Jörg', lastName: 'Weiß', email: 'jweiss@lindner.de' };
  const other = { firstName: 'Änne', lastName: 'Böhm', email: 'aboehm@lindner.de' };
  expect(_inferAccountEmailProfile([colleague, other])).toEqual({ domain: 'lindner.de', convention: 'flast' });
});

test('a double name is written with its hyphen, and without', () => {
  const candidates = addresses(_buildEmailCandidates('Jean-Luc', 'Moreau', 'x.example'));
  expect(candidates.slice(0, 2)).toEqual(['jean-luc.moreau@x.example', 'jeanluc.moreau@x.example']);
  const colleague = { firstName: 'Anna', lastName: 'Müller-Schmidt', email: 'a.mueller-schmidt@lindner.de' };
  expect(_inferAccountEmailProfile([colleague])).toEqual({ domain: 'lindner.de', convention: 'f.last' });
});

test('an account’s way of writing addresses is that of most of its people', async () => {
  const people = [
    { firstName: 'Ann', lastName: 'Lee', email: 'ann.lee@gmail.com' },
    { firstName: 'Bo', lastName: 'Kay', email: 'BKay@harlow.example ' },
    { firstName: 'Cy', lastName: 'Dunn', email: 'cdunn@harlow.example' },
    { firstName: 'Di', lastName: 'Orr', email: 'dorr@gmail.com' },
    { firstName: 'Ed', email: '@gmail.com' },
  ];
  expect(_inferAccountEmailProfile(people)).toEqual({ domain: 'gmail.com', convention: 'flast' });
  expect(_inferAccountEmailProfile([])).toEqual({ domain: '', convention: '' });
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'c1', companyUrl: 'https://www.Harlow.example/about' });
  const resolve = makeResolveAcctDomain(app);
  expect(await resolve({ contacts: people })).toEqual({ domain: 'harlow.example', source: 'siblings' });
  expect(await resolve({ companyId: 'c1', contacts: [{ email: 'a@other.example' }] })).toEqual({ domain: 'harlow.example', source: 'url' });
  expect(await resolve({ hint: 'shop.example', companyId: 'c1' })).toEqual({ domain: 'shop.example', source: 'hint' });
  expect(await resolve({ contacts: people.slice(3) })).toEqual({ domain: '', source: '' });
  // Nobody at a firm with a page on Facebook has an address there.
  const page = 'https://www.facebook.com/harlow';
  await app.store.put('company', { id: 'c2', companyUrl: page });
  expect(await resolve({ hint: page, companyId: 'c2', contacts: people })).toEqual({ domain: 'harlow.example', source: 'siblings' });
  await app.close();
});

test.each<[string, Partial<Contact>, Partial<AddressChange>, Partial<Contact>]>([
  [
    'the address that gives way stays on file, as the second one',
    { email: 'a@x.io' },
    { address: 'b@x.io', makePrimary: true },
    {
      email: 'b@x.io',
      altEmail: 'a@x.io',
      emailCandidates: [
        { address: 'a@x.io', deliverable: 'unknown' },
        { address: 'b@x.io', deliverable: 'unknown' },
      ],
    },
  ],
  [
    'an address is kept once',
    { emailCandidates: [{ address: 'a@x.io' }] },
    { address: 'a@x.io', add: true },
    { emailCandidates: [{ address: 'a@x.io' }] },
  ],
  [
    'one that bounced gives way to the next that did not',
    { email: 'A@x.io', emailCandidates: [{ address: 'a@x.io' }, { address: 'b@x.io', deliverable: 'bounced' }, { address: 'c@x.io' }] },
    { address: 'a@x.io', deliverable: 'bounced' },
    {
      email: 'c@x.io',
      emailCandidates: [
        { address: 'a@x.io', deliverable: 'bounced' },
        { address: 'b@x.io', deliverable: 'bounced' },
        { address: 'c@x.io' },
      ],
    },
  ],
  [
    'the second address is one of them, and takes the place of one that bounced',
    { email: 'a@x.io', altEmail: 'B@y.io' },
    { address: 'a@x.io', deliverable: 'bounced' },
    {
      email: 'b@y.io',
      emailCandidates: [
        { address: 'a@x.io', deliverable: 'bounced' },
        { address: 'b@y.io', deliverable: 'unknown' },
      ],
    },
  ],
  [
    'the last address stays, and whose it is gets no mail',
    { email: 'a@x.io' },
    { address: 'a@x.io', deliverable: 'bounced' },
    { emailCandidates: [{ address: 'a@x.io', deliverable: 'bounced' }], status: 'undeliverable' },
  ],
  [
    'who opted out stays so',
    { email: 'a@x.io', status: 'opt-out' },
    { address: 'a@x.io', deliverable: 'bounced' },
    { emailCandidates: [{ address: 'a@x.io', deliverable: 'bounced' }] },
  ],
  [
    'who is reached again may be written to',
    { email: 'a@x.io', status: 'undeliverable', emailCandidates: [{ address: 'a@x.io', deliverable: 'bounced' }] },
    { address: 'a@x.io', deliverable: 'unknown' },
    { emailCandidates: [{ address: 'a@x.io', deliverable: 'unknown' }], status: '' },
  ],
  [
    'an address that was typed comes before the guesses',
    { email: 'a@x.io', emailCandidates: [{ address: 'a@x.io' }, { address: 'b@x.io', convention: 'last' }] },
    { address: 'c@x.io', add: true },
    {
      altEmail: 'c@x.io',
      emailCandidates: [{ address: 'a@x.io' }, { address: 'c@x.io', deliverable: 'unknown' }, { address: 'b@x.io', convention: 'last' }],
    },
  ],
  [
    'a guess that is used is still one',
    { emailCandidates: [{ address: 'b@x.io', convention: 'last' }] },
    { address: 'b@x.io', makePrimary: true },
    { email: 'b@x.io', emailIsGuess: true, emailGuessed: true, emailCandidates: [{ address: 'b@x.io', convention: 'last' }] },
  ],
])('%s', (_, contact, change, expected) => {
  expect(changeAddresses({ id: 'p1', ...contact }, { contactId: 'p1', address: '', ...change })).toEqual(expected);
});

test('new guesses keep what is known of an address, and stand behind those that were typed', () => {
  const contact = {
    id: 'p1',
    emailCandidates: [
      { address: 'a.lee@x.io', convention: 'f.last', deliverable: 'bounced' },
      { address: 'boss@x.io', deliverable: 'unknown' },
    ],
  };
  const merged = mergeGuesses(contact, _buildEmailCandidates('Ann', 'Lee', 'x.io'));
  expect(addresses(merged).slice(0, 2)).toEqual(['boss@x.io', 'ann.lee@x.io']);
  expect(merged.filter(({ deliverable }) => deliverable === 'bounced')).toMatchObject([{ address: 'a.lee@x.io' }]);
  const [own] = mergeGuesses({ id: 'p2', email: 'Ann.Lee@x.io' }, _buildEmailCandidates('Ann', 'Lee', 'x.io', 'flast'));
  expect(own).toEqual({ address: 'ann.lee@x.io', deliverable: 'unknown' });
});

test('the first address suggested for a new contact is written as the colleagues’ are, at the company’s web domain', async () => {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', companyUrl: 'harlow.example' });
  for (const [id, firstName, lastName, email] of [
    ['p1', 'Ann', 'Lee', 'lee_a@old.example'],
    ['p2', 'Bo', 'Kay', 'bo_kay@old.example'],
    ['p3', 'Cy', 'Dunn', 'cy_dunn@old.example'],
  ] as const) {
    await app.store.put('contact', { id, firstName, lastName, email, companyId: 'c1' });
  }
  // What was only guessed tells nothing of how the account writes its addresses.
  for (const id of ['g1', 'g2', 'g3', 'g4'])
    await app.store.put('contact', {
      id,
      firstName: id,
      lastName: 'Fir',
      email: `${id}.fir@old.example`,
      emailGuessed: true,
      companyId: 'c1',
    });
  await app.store.put('contact', { id: 'new', firstName: 'Di', lastName: 'Orr', companyId: 'c1' });
  expect(await app.api(suggestAddresses, { contactId: 'new', store: true })).toMatchObject({ ok: true, domain: 'harlow.example' });
  expect(app.store.get('contact', 'new')?.emailCandidates?.[0]?.address).toBe('di_orr@harlow.example');
  // A colleague's own address is no guess for somebody else: after a bounce the mail would go there.
  await app.store.put('contact', { id: 'dan', firstName: 'Dan', lastName: 'Orr', email: 'DOrr@harlow.example', companyId: 'c1' });
  const { candidates } = (await app.api(suggestAddresses, { contactId: 'new' })) as { candidates: { address: string }[] };
  expect(addresses(candidates)).toContain('d.orr@harlow.example');
  expect(addresses(candidates)).not.toContain('dorr@harlow.example');
  expect(await app.api(contactAddress, { contactId: 'new', address: 'di@nowhere', add: true })).toMatchObject({ ok: false });
  await app.close();
});
