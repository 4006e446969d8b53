import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { mailFiling } from '../door.ts';
import { mailbox } from '../index.ts';
import { _hasWholeWord } from './match-company.ts';
import type { Direction, Filed } from './resolve.ts';

const config = { gmailEmail: 'me@quill.example', userEmail: 'me@gmail.com', extraInboxes: [{ email: 'me.private@gmail.com' }] };
let app: TestApp;

beforeAll(async () => {
  app = await startTestApp([mailbox]);
  const { store } = app;
  const companies = {
    harlow: { companyName: 'Harlow Roofing', companyUrl: 'https://www.harlow.example/about' },
    shop: { companyName: 'Orlick Shop', url: 'shop.orlick.example' },
    orlick: { companyName: 'Orlick', url: 'orlick.example' },
    page: { companyName: 'Page Only', url: 'facebook.com/page-only' },
    potter: { companyName: 'Kiln Pottery', url: 'https://www.etsy.com/shop/kiln' },
    gymWork: { companyName: 'Tallis', url: 'tallis.example', space: 'work' },
    gymLife: { companyName: 'Tallis', url: 'tallis.example', space: 'life' },
    north: { companyName: 'Taught North', url: 'north.taught.example' },
    umlaut: { companyName: 'Frost & Söhne', companyUrl: 'https://www.kühl.example/start' },
    next: { companyName: 'Next Level Inc.' },
    focus: { companyName: 'Focus' },
    nextAbroad: { companyName: 'Next Level GmbH' },
    self: { companyName: 'Quill', url: 'quill.example' },
  };
  for (const [id, company] of Object.entries(companies)) await store.put('company', { id, ...company } as { id: string });
  await store.put('partner', { id: 'agency', name: 'Agency', url: 'agency.example' });
  await store.put('contact', { id: 'c1', email: 'Ann@Home.example', companyId: 'harlow' });
  await store.put('contact', { id: 'c2', email: 'gone@home.example', companyId: 'no longer there' });
  const emailCandidates = [{ address: 'Bo@third.example' }, { address: 'bo@guess.example', convention: 'first' }];
  await store.put('contact', { id: 'c3', email: 'bo@first.example', altEmail: 'bo@second.example', emailCandidates, companyId: 'orlick' });
  await store.put('contact', { id: 'c4', email: 'cy@gmail.com', companyId: 'harlow' });
  await store.put('contact', { id: 'c6', email: 'dee@orlick.example', altEmail: 'dee@harlow.example', companyId: 'orlick' });
  await store.put('contact', { id: 'c5', email: 'me.private@gmail.com', companyId: 'self' });
  await store.put('email_rule', { id: 'r1', domain: 'Taught.example', companyId: 'orlick' });
});
afterAll(() => app.close());

async function companyOf(message: Partial<Filed>, direction: Direction = 'in'): Promise<string> {
  const filing = app.use(mailFiling);
  return filing._mailResolveCompanyMemo({ id: '', ...message }, direction, await filing._mailCtxCached(config));
}

test.each<[string, Partial<Filed>, string, Direction?]>([
  [
    'a partner’s mail copied to a customer',
    { from: 'bo@agency.example', to: 'me@quill.example', cc: '"Lee, Ann" <ann@harlow.example>' },
    'harlow',
  ],
  ['a partner’s mail to the user alone', { from: 'bo@agency.example', to: 'me@quill.example' }, 'agency'],
  ['a mail that is filed already', { companyId: 'kept', from: 'x@harlow.example' }, 'kept'],
  ['a known contact’s private address', { from: 'Ann <ann@home.example>', cc: 'x@orlick.example' }, 'harlow'],
  ['a third address, as a merge leaves it', { from: 'bo@third.example' }, 'orlick'],
  ['the address that somebody had at their former firm', { from: 'dee@harlow.example' }, 'harlow'],
  ['an address that was only guessed', { from: 'bo@guess.example' }, ''],
  ['a contact whose company is gone', { from: 'gone@home.example' }, ''],
  ['a sent mail to two customers', { from: 'me@quill.example', to: 'a@mail.orlick.example, b@harlow.example' }, 'orlick', 'out'],
  ['a site with an umlaut, as mail writes it', { from: 'x@xn--khl-hoa.example' }, 'umlaut'],
  ['a domain that the user taught', { from: 'x@taught.example' }, 'orlick'],
  ['a sender named like an address of a customer', { from: '"ann@harlow.example" <spam@elsewhere.example>' }, ''],
  ['a receipt of the site on which a customer has its shop', { from: 'receipts@etsy.com' }, ''],
  ['a colleague', { from: 'boss@quill.example', subject: 'About us' }, ''],
  [
    'a colleague’s mail to a customer’s private address',
    { from: 'boss@quill.example', to: 'cy@gmail.com', cc: 'me@quill.example' },
    'harlow',
  ],
  [
    'a mail to a stranger, copied to such a customer',
    { from: 'me@quill.example', to: 'x@bank.example', cc: 'cy@gmail.com' },
    'harlow',
    'out',
  ],
  ['a company named in the subject', { from: 'ann@yahoo.com', subject: 'Re: HARLOW ROOFING, the offer' }, 'harlow'],
  ['a company named without its legal form', { from: 'ann@yahoo.com', subject: 'Invoice for Next Level' }, 'next'],
  ['one of two that only their legal forms tell apart', { from: 'ann@yahoo.com', subject: 'Next Level GmbH: offer' }, 'nextAbroad'],
  ['a subject in small letters', { from: 'ann@yahoo.com', subject: 'RE: next level invoice' }, 'next'],
  ['a name that is only a word here', { from: 'ann@yahoo.com', subject: 'Re: Let’s focus on the offer' }, ''],
  ['a stranger’s question about the user’s own firm', { from: 'ann@yahoo.com', subject: 'About Quill' }, ''],
  ['a mail about the user’s own firm and a customer', { from: 'ann@yahoo.com', subject: 'Quill at Harlow Roofing' }, 'harlow'],
  ['a newsletter whose subject names a company', { from: 'ann@yahoo.com', subject: 'Harlow Roofing and others', mailClass: 'bulk' }, ''],
  ['a customer at the provider that the user has, too', { from: 'cy@gmail.com', to: 'me@gmail.com' }, 'harlow'],
  ['the user, who is on file as a contact', { from: 'me.private@gmail.com', to: 'me@quill.example' }, ''],
  ['a subsidiary under a domain that was taught', { from: 'x@north.taught.example' }, 'north'],
  ['a name inside another word', { from: 'ann@yahoo.com', subject: 'Orlicks' }, ''],
  ['a directory where a company has its page', { from: 'news@facebook.com' }, ''],
  ['one brand on both sides, to the work mailbox', { from: 'x@tallis.example', accountEmail: 'me@quill.example' }, 'gymWork'],
  ['one brand on both sides, to the private mailbox', { from: 'x@tallis.example', accountEmail: 'me.private@gmail.com' }, 'gymLife'],
])('%s', async (_, message, company, direction) => expect(await companyOf(message, direction)).toBe(company));

test('an answer is kept until something that could move the mail changes', async () => {
  const message = { id: 'm1', from: 'x@new.example' };
  expect(await companyOf(message)).toBe('');
  await app.store.patch('company', 'harlow', { companyPhone: '1' });
  expect(await companyOf(message)).toBe('');
  expect(app.lines.join()).not.toMatch('kept answers dropped');
  await app.store.put('company', { id: 'new', companyName: 'New', url: 'new.example' });
  expect(await companyOf(message)).toBe('new');
  expect(app.lines.join()).toMatch(/\[mail\] accounts, .*: 1 kept answers dropped \(1 time\(s\) since start\)/);
  expect(await companyOf({ ...message, from: 'x@harlow.example' })).toBe('harlow');
});

test('a whole word ends where letters and digits do', () => {
  expect([
    _hasWholeWord('(acme)', 'acme'),
    _hasWholeWord('acmes acme', 'acme'),
    _hasWholeWord('acme2', 'acme'),
    _hasWholeWord('x', ''),
  ]).toEqual([true, true, false, false]);
});
