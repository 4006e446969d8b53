import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { afterAll, expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { rebuildSpotlight, writeToContacts } from '../../shared/mac.ts';
import { type Card, cardsOf } from './cards.ts';
import { contactsScript } from './contacts-app.ts';
import { writeStubs } from './spotlight.ts';

const app = await startTestApp(features);
const folder = mkdtempSync(join(tmpdir(), 'zovira-mac-'));
afterAll(async () => {
  await app.close();
  rmSync(folder, { recursive: true });
});

interface Held {
  id: string;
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
  const make = (fields: { firstName?: string; lastName?: string; organization: string }): object => {
    if (fields.organization === 'Locked') throw new Error('not allowed');
    const name = fields.firstName ? `${fields.firstName} ${fields.lastName}` : fields.organization;
    return entry({ id: `n${held.length}`, name, organization: fields.organization, jobTitle: '', emails: [], phones: [] });
  };
  const same = <Value>(value: Value): Value => value;
  const people = {
    push: ({ one }: { one: Held }) => void held.push(one),
    id: () => held.map(({ id }) => id),
    name: () => held.map(({ name }) => name),
    organization: () => held.map(({ organization }) => organization || null),
    emails: { value: () => held.map(({ emails }) => emails) },
    byId: (id: string) => entry(held.find((one) => one.id === id) as Held),
  };
  return { people, Person: make, Email: same, Phone: same, Url: same, save: () => {} };
}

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
  const script = `${contactsScript}; run(given)`;
  const said = runInNewContext(script, { Application: () => contactsApp(held), given: [JSON.stringify([...cards, locked])] }) as string;
  expect(JSON.parse(said)).toEqual({ ok: true, created: 1, updated: 2, failed: 1, error: 'not allowed' });
  expect(held).toEqual([
    { id: 'a', name: 'A. Lee', organization: 'Old Acme', jobTitle: 'Buyer', emails: ['ANN@acme.io'], phones: ['5550101'] },
    { id: 'b', name: 'Ben Orlick', organization: 'Acme', jobTitle: 'Chef', emails: [], phones: [] },
    expect.objectContaining({ name: 'Acme', phones: ['+1 555 0100'] }),
  ]);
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

test('what only a Mac has is refused elsewhere; the stubs are off until they are wanted', async () => {
  expect(await app.api(rebuildSpotlight, {})).toEqual({ ok: true, disabled: true });
  if (process.platform === 'darwin') return;
  expect(await app.api(writeToContacts, { type: 'company', id: 'o1' })).toEqual({
    ok: false,
    error: 'The Contacts app is only there on a Mac.',
  });
});
