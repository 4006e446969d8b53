import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import type { Company } from '../shared/company.ts';
import { companies } from './index.ts';

test('an account has the fields the app shows, whatever wrote it, and what was sent wins', async () => {
  const app = await startTestApp([companies]);
  const stored: Partial<Company> = {
    companyName: 'Harlow',
    name: 'Harlow',
    companyPhone: '1',
    phone: '1',
    companyUrl: 'harlow.example',
    url: 'harlow.example',
  };
  const cases: [title: string, before: Partial<Company> | null, sent: object, after: Partial<Company>][] = [
    ['pasted with spaces around it', null, { name: ' Harlow\n' }, { companyName: 'Harlow', name: 'Harlow' }],
    ['a name alone gives both', null, { name: 'Harlow' }, { companyName: 'Harlow', name: 'Harlow' }],
    [
      'older names and what an import brought',
      null,
      { companyName: 'Harlow', phone: '1', extra: { city: 'Bristol' } },
      { companyPhone: '1', companyCity: 'Bristol' },
    ],
    ['an empty field of a new record is filled', null, { name: 'Harlow', companyPhone: '', phone: '1' }, { companyPhone: '1' }],
    ['renamed through the older name', stored, { name: 'Harlow & Co' }, { companyName: 'Harlow & Co', name: 'Harlow & Co' }],
    ['renamed through the shown name', stored, { companyName: 'Harlow & Co' }, { companyName: 'Harlow & Co', name: 'Harlow & Co' }],
    ['emptied, the older copy too', stored, { companyPhone: '' }, { companyPhone: '', phone: '' }],
    ['emptied by leaving it out', stored, { companyUrl: undefined }, { url: '' }],
    [
      'emptied, the site in other words',
      { ...stored, companyUrl: 'https://www.harlow.example/' },
      { companyUrl: '' },
      { companyUrl: '', url: '' },
    ],
    [
      'a number of its own stays under the older name',
      { companyPhone: '1', phone: '2' },
      { companyPhone: '' },
      { companyPhone: '', phone: '2' },
    ],
    ['the same, left out', { companyPhone: '1', phone: '2' }, { companyPhone: undefined }, { companyPhone: '', phone: '2' }],
    ['the older name sent alone', stored, { phone: '3' }, { companyPhone: '3', phone: '3' }],
    ['a state by its abbreviation', null, { companyState: ' r.i. ' }, { companyState: 'Rhode Island' }],
    ['a state in another case', null, { state: 'new york' }, { companyState: 'New York' }],
    ['a province of another country', null, { companyState: 'MI', country: 'Italy' }, { companyState: 'MI' }],
    ['a zip with its town', null, { companyZip: '80331 München' }, { companyZip: '80331', companyCity: 'München' }],
    ['a Dutch one', null, { zip: '1012 AB Amsterdam' }, { companyZip: '1012 AB', companyCity: 'Amsterdam' }],
    ['a zip alone', { companyCity: 'Amsterdam' }, { companyZip: '1012 AB' }, { companyZip: '1012 AB', companyCity: 'Amsterdam' }],
    [
      'a zip beside a town of its own',
      null,
      { companyZip: 'CH-8001 Zürich', companyCity: 'Zürich-West' },
      { companyZip: 'CH-8001', companyCity: 'Zürich-West' },
    ],
    [
      'a town that was put right by hand',
      { companyZip: '80331', companyCity: 'Munich' },
      { companyZip: '80331 München' },
      { companyZip: '80331', companyCity: 'Munich' },
    ],
    [
      'a company that moved',
      { companyZip: '80331', companyCity: 'München' },
      { companyZip: '211 20 Malmö' },
      { companyZip: '211 20', companyCity: 'Malmö' },
    ],
    [
      'a whole address in one field',
      null,
      { address: '310 Main St, Buda, TX 78610, USA' },
      { companyCity: 'Buda', companyState: 'Texas', companyZip: '78610' },
    ],
    [
      'a whole address beside a town of its own',
      null,
      { companyAddress: '1 Elm St\nManor, TX 78653', companyCity: 'Elgin' },
      { companyCity: 'Elgin', companyState: 'Texas' },
    ],
    [
      'a company that moved, by its whole address',
      { companyAddress: '1 Elm St', companyCity: 'Austin', companyState: 'Texas', companyZip: '78701' },
      { companyAddress: '9 Bay Rd, Suite 4, Reno, Nevada 89501' },
      { companyCity: 'Reno', companyState: 'Nevada', companyZip: '89501' },
    ],
    ['an owner that an assistant names', { accountOwner: 'Elin' }, { nam: 'Idris' }, { accountOwner: 'Idris' }],
    [
      'the star of the account’s team',
      { accountOwner: 'Elin', accountTeam: [{ name: 'Elin', isOwner: true }, { name: 'Idris' }] },
      { accountOwner: 'Idris' },
      { accountTeam: [{ name: 'Elin' }, { name: 'Idris', isOwner: true }] },
    ],
    [
      'a team that an import brings as names',
      null,
      { accountOwner: 'Idris', accountTeam: 'Elin, Idris' },
      { accountTeam: [{ name: 'Elin' }, { name: 'Idris', isOwner: true }] },
    ],
    [
      'a team whose members have degrees, or come last name first',
      null,
      { accountTeam: 'Eva König, MBA; Müller, Hans' },
      { accountTeam: [{ name: 'Eva König' }, { name: 'Hans Müller' }] },
    ],
    ['a manager with the last name first', null, { nam: 'Müller, Hans' }, { accountOwner: 'Müller, Hans' }],
    [
      'an owner who was not on the team',
      { accountOwner: 'Elin', accountTeam: [{ name: 'Elin', isOwner: true }] },
      { nam: 'Idris' },
      { accountOwner: 'Idris', accountTeam: [{ name: 'Elin' }, { name: 'Idris', isOwner: true }] },
    ],
    ['an account that is taken back', { accountOwner: 'Idris' }, { accountOwner: '' }, { accountTeam: [] }],
    ['an owner where nobody was on the team', { companyName: 'H' }, { nam: 'Idris' }, { accountTeam: [{ name: 'Idris', isOwner: true }] }],
    [
      'an owner who is typed in small letters',
      { accountOwner: 'Elin', accountTeam: [{ name: 'Elin', isOwner: true }, { name: 'Idris' }] },
      { nam: 'idris' },
      { nam: 'Idris', accountOwner: 'Idris', accountTeam: [{ name: 'Elin' }, { name: 'Idris', isOwner: true }] },
    ],
    ['an owner who is picked', { nam: 'Elin' }, { accountOwner: 'Idris' }, { nam: 'Idris' }],
    ['no state', null, { companyState: 'Tex.' }, { companyState: 'Tex.' }],
  ];
  for (const [at, [title, before, sent, after]] of cases.entries()) {
    const id = `Comp-${at}`;
    if (before) await app.store.put('company', { id, ...before });
    await (before ? app.store.patch('company', id, sent) : app.store.put('company', { id, ...sent }));
    expect(app.store.get('company', id), title).toMatchObject(after);
    await app.store.patch('company', id, { rating: 'saved again' });
    expect(app.store.get('company', id), `${title}, saved again`).toMatchObject(after);
  }
  await app.close();
});
