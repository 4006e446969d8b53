import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { afterAll, expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { rebuildSpotlight, writeToContacts } from '../../shared/mac.ts';
import { type Card, cardsOf } from './cards.ts';
import { contactsScript } from './contacts-app.ts';
import { stubRoot, writeStubs } from './spotlight.ts';

const app = await startTestApp(features);
const folder = mkdtempSync(join(tmpdir(), 'zovira-mac-'));
afterAll(async () => {
  await app.close();
  rmSync(folder, { recursive: true });
});

interface Held {
  id: string;
  isCompany?: boolean;
  name: string;
  organization: string;
  jobTitle: string;
  emails: string[];
  phones: string[];
}

/** Stands in for the Contacts app, as its scripting dictionary describes it: properties are read by a call. */
function contactsApp(held: Held[]): object {
  const list = (values: string[]): object => ({
    value: () => [...values],
    push: ({ value }: { value: string }) => void values.push(value),
  });
  const entry = (one: Held): object => {
    const scalar = (key: 'organization' | 'jobTitle'): PropertyDescriptor => ({
      get: () => () => one[key],
      set: (value: string) => void (one[key] = value),
    });
    const details = { one, emails: list(one.emails), phones: list(one.phones), urls: list([]) };
    return Object.defineProperties(details, { organization: scalar('organization'), jobTitle: scalar('jobTitle') });
  };
  const make = (fields: { company?: boolean; firstName?: string; lastName?: string; organization: string }): object => {
    if (fields.organization === 'Locked') throw new Error('not allowed');
    const name = `${fields.firstName ?? ''} ${fields.lastName ?? ''}`.trim() || fields.organization;
    const isCompany = fields.company === true;
    return entry({ id: `n${held.length}`, isCompany, name, organization: fields.organization, jobTitle: '', emails: [], phones: [] });
  };
  const same = <Value>(value: Value): Value => value;
  const people = {
    push: ({ one }: { one: Held }) => void held.push(one),
    id: () => held.map(({ id }) => id),
    name: () => held.map(({ name }) => name),
    organization: () => held.map(({ organization }) => organization || null),
    company: () => held.map(({ isCompany = false }) => isCompany),
    emails: { value: () => held.map(({ emails }) => emails) },
    byId: (id: string) => entry(held.find((one) => one.id === id) as Held),
  };
  return { people, Person: make, Email: same, Phone: same, Url: same, save: () => {} };
}

const write = (held: Held[], cards: Card[]): unknown => {
  const given = [JSON.stringify(cards)];
  return JSON.parse(runInNewContext(`${contactsScript}; run(given)`, { Application: () => contactsApp(held), given }) as string);
};

test('a card finds its contact by address, then by name and organization, and fills in what is missing', async () => {
  await app.store.put('company', { id: 'o1', companyName: 'Acme', companyPhone: '+1 555 0100' });
  await app.store.put('contact', {
    id: 'c1',
    firstName: 'Ann',
    lastName: 'Lee',
    email: 'ann@acme.io',
    companyId: 'o1',
    jobTitle: 'Buyer',
    phone: '555 0101',
  });
  await app.store.put('contact', { id: 'c2', name: 'Ben Orlick', companyId: 'o1' });
  const cards = await cardsOf(app, 'company', 'o1', true);
  const held: Held[] = [
    { id: 'a', name: 'A. Lee', organization: 'Old Acme', jobTitle: '', emails: ['ANN@acme.io'], phones: ['5550101'] },
    { id: 'b', name: 'Ben Orlick', organization: 'Acme', jobTitle: 'Chef', emails: [], phones: [] },
  ];
  const locked = { ...(cards[0] as Card), organization: 'Locked' };
  expect(write(held, [...cards, locked])).toEqual({ ok: true, created: 1, updated: 2, failed: 1, error: 'not allowed' });
  expect(held).toEqual([
    { id: 'a', name: 'A. Lee', organization: 'Old Acme', jobTitle: 'Buyer', emails: ['ANN@acme.io'], phones: ['5550101'] },
    { id: 'b', name: 'Ben Orlick', organization: 'Acme', jobTitle: 'Chef', emails: [], phones: [] },
    expect.objectContaining({ name: 'Acme', phones: ['+1 555 0100'] }),
  ]);
});

test('people who share an address with their firm or a colleague keep cards of their own, and a number stands there once', async () => {
  const shared = { email: 'office@orme.example', phone: '+49 (0)30 901820' };
  const firm = { id: 'o9', companyName: 'Orme', companyEmail: shared.email };
  await app.store.put('company', firm);
  await app.store.put('contact', { id: 'p1', lastName: 'Müller', companyId: 'o9', ...shared, mobile: shared.phone });
  await app.store.put('contact', { id: 'p2', name: 'Ida van Dam', companyId: 'o9', ...shared });
  const cards = await cardsOf(app, 'company', 'o9', true);
  for (const { id } of await app.store.find('contact', { companyId: 'o9' })) await app.store.remove('contact', id);
  await app.store.remove('company', 'o9');
  expect(cards.map(({ firstName, lastName }) => [firstName, lastName])).toEqual([
    ['', ''],
    ['', 'Müller'],
    ['Ida', 'van Dam'],
  ]);
  const held: Held[] = [];
  expect([write(held, cards), write(held, cards)]).toMatchObject([{ created: 3 }, { created: 0, updated: 3 }]);
  expect(held.map(({ name, phones }) => [name.trim(), phones.length])).toEqual([
    ['Orme', 0],
    ['Müller', 1],
    ['Ida van Dam', 1],
  ]);
  held[2]!.phones = ['030 901820'];
  write(held, cards);
  expect(held[2]!.phones).toEqual(['030 901820']);
});

test('an account brings along everybody who is listed with it, and a partner its own people', async () => {
  const names = async (type: 'company' | 'partner' | 'lead', id: string): Promise<string[]> =>
    (await cardsOf(app, type, id, true)).map(({ firstName, organization }) => `${firstName} ${organization}`.trim());
  await app.store.put('partner', { id: 'r1', name: 'Orr Trading' });
  await app.store.put('contact', { id: 'c3', name: 'Bo Orr', partnerId: 'r1' });
  await app.store.put('lead', { id: 'l1', firstName: 'Ida', company: 'Marsh' });
  expect(await names('partner', 'r1')).toEqual(['Orr Trading', 'Bo Orr Trading']);
  expect(await names('lead', 'l1')).toEqual(['Ida Marsh']);
  await app.store.link('o1', 'c3');
  expect(await names('company', 'o1')).toContain('Bo Orr Trading');
  for (const id of ['c3', 'l1']) await app.store.remove(id === 'l1' ? 'lead' : 'contact', id);
});

test('the search finds each record by a file that leads back to it, and none that is gone', async () => {
  await app.store.put('company', { id: 'o/2', companyName: 'Acme' });
  await app.store.put('company', { id: 'o3', companyName: '../etc/passwd' });
  await app.store.put('company', { id: 'o4', companyName: 'ACME' });
  expect(await writeStubs(app.store, folder)).toEqual({ companies: 5, contacts: 2 });
  expect(readdirSync(join(folder, 'Companies')).toSorted()).toEqual([
    'ACME (o4).webloc',
    'Acme (o_2).webloc',
    'Acme.webloc',
    'Orr Trading.webloc',
    'etc passwd.webloc',
  ]);
  expect(readFileSync(join(folder, 'Companies/Acme (o_2).webloc'), 'utf8')).toContain('<string>zovira://open/company/o%2F2</string>');
  expect(readFileSync(join(folder, 'Companies/Orr Trading.webloc'), 'utf8')).toContain('zovira://open/partner/r1');
  await app.store.remove('company', 'o3');
  await writeStubs(app.store, folder);
  expect(readdirSync(join(folder, 'Companies'))).toHaveLength(4);
});

test('what only a Mac has is refused elsewhere; the stubs are off until they are wanted, and then gone', async () => {
  const root = stubRoot(app);
  await writeStubs(app.store, root);
  writeFileSync(join(root, 'My notes.txt'), '');
  expect(await app.api(rebuildSpotlight, {})).toEqual({ ok: true, disabled: true });
  expect(readdirSync(root)).toEqual(['My notes.txt']);
  if (process.platform === 'darwin') return;
  expect(await app.api(writeToContacts, { type: 'company', id: 'o1' })).toEqual({
    ok: false,
    error: 'The Contacts app is only there on a Mac.',
  });
});
