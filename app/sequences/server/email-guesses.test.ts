import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { suggestEmails } from '../shared/email-guess-route.ts';
import { _buildEmailCandidates, _emDomainFromUrl, _inferAccountEmailProfile } from '../shared/email-guesses.ts';
import { emailGuesses } from './door.ts';
import { sequences } from './index.ts';

const addresses = (list: { address: string }[]): string[] => list.map(({ address }) => address);

test.each([
  ['accents, hyphens and blanks are left out', 'Zoë-Anne', 'van der Groß', ['zoeanne.vandergross', 'zvandergross']],
  ['a last name alone still makes an address', '', 'Ode', ['ode']],
  ['two ways that write the same make one', 'A', 'Ode', ['a.ode', 'aode', 'a', 'ao', 'a_ode', 'ode.a', 'odea', 'ode']],
  ['no address without a name', ' ', '李', []],
])('%s', (_, first, last, expected) => {
  const made = addresses(_buildEmailCandidates(first, last, 'sea.example'));
  expect(made.slice(0, expected.length || 1)).toEqual(expected.map((name) => `${name}@sea.example`));
  expect(new Set(made).size).toBe(made.length);
});

test('the way an account writes its addresses is read from its people', () => {
  const people = [
    { firstName: 'Ada', lastName: 'Ode', email: 'AOde@sea.example ' },
    { firstName: 'Bo', lastName: 'Lund', email: 'blund@sea.example' },
    { firstName: 'Cy', lastName: 'Fir', email: 'cy.fir@home.example' },
    { firstName: 'Di', lastName: 'Elm', email: '@home.example' },
    { email: 'info@home.example' },
  ];
  expect(_inferAccountEmailProfile(people)).toEqual({ domain: 'sea.example', convention: 'flast' });
  expect(['https://www.Sea.example:8080/shop?x', 'sea', '', 'a b.example'].map(_emDomainFromUrl)).toEqual(['sea.example', '', '', '']);
});

test('a new contact is first offered the company’s web domain, written as its colleagues write theirs', async () => {
  const app = await startTestApp([sequences]);
  await app.store.put('company', { id: 'sea', companyName: 'Sea', companyUrl: 'https://www.sea.example/en' });
  await app.store.put('contact', { id: 'a', companyId: 'sea', firstName: 'Ada', lastName: 'Ode', email: 'ada_ode@mail.sea.example' });
  const bo = { companyId: 'sea', firstName: 'Bo', lastName: 'Lund', email: 'blund@sea.example' };
  await app.store.put('contact', { ...bo, id: 'guessed', emailGuessed: true });
  await app.store.put('contact', { ...bo, id: 'dead', emailCandidates: [{ address: bo.email, deliverable: 'bounced' }] });
  const known = [{ address: 'cy@home.example' }, { address: 'cfir@sea.example', convention: 'flast', deliverable: 'bounced' }];
  await app.store.put('contact', { id: 'new', companyId: 'sea', firstName: 'Cy', lastName: 'Fir', emailCandidates: known });

  const answer = await app.api(suggestEmails, { contactId: 'new', store: true });
  expect('candidates' in answer && answer.candidates[0]).toMatchObject({ address: 'cy_fir@sea.example', convention: 'first_last', deliverable: 'unknown' });
  const kept = app.store.get('contact', 'new')?.emailCandidates ?? [];
  expect(addresses(kept).slice(0, 2)).toEqual(['cy@home.example', 'cy_fir@sea.example']);
  expect(kept.find(({ address }) => address === 'cfir@sea.example')?.deliverable).toBe('bounced');

  await app.store.put('contact', { id: 'alone', firstName: 'Di', lastName: 'Elm' });
  expect(await app.api(suggestEmails, { contactId: 'alone' })).toMatchObject({ ok: false });
  const siblings = [{ email: 'a@gmail.com' }, { email: 'b@gmail.com' }, { email: 'c@fir.example' }];
  expect(app.use(emailGuesses)._resolveAcctDomain({ contacts: siblings })).toEqual({ domain: 'fir.example', source: 'siblings' });
  await app.close();
});
