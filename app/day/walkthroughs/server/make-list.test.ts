import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { newId } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { listMembers } from '#book/lists/shared/member-routes.ts';
import { addPeople, thinAccounts } from '../shared/find-execs.ts';
import { type ListFilter, type ListKind, makeList, previewList } from '../shared/make-list.ts';
import { firstOf } from './find-execs.ts';

test('a list is made of what its filter matches, and says whom it enrolled and whom it held back', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await store.put('company', { id: 'c1', companyName: 'Harlow Bakery', companyIndustry: 'Bakery', companyState: 'Ohio' });
  await store.put('company', { id: 'c2', companyName: 'Quill Dairy', companyIndustry: 'Dairy', companyState: 'TX' });
  await store.put('opportunity', { id: 'o', companyId: 'c2', stage: 'Proposal' });
  const person = (id: string, fields: object): Promise<unknown> => store.put('contact', { id, firstName: id, ...fields });
  await person('ann', { email: 'ann@harlow.example', jobTitle: 'Owner', companyId: 'c1' });
  await person('ben', { email: '@harlow.example', jobTitle: 'Head of sales', companyId: 'c1' });
  await person('cy', { email: 'cy@quill.example', jobTitle: 'Owner', companyId: 'c2', status: 'opt-out' });
  // Nobody writes to the user's own dentist.
  await store.put('company', { id: 'own', companyName: 'Smile', companyState: 'Ohio', space: 'life' });
  await person('dee', { email: 'dee@smile.example', jobTitle: 'Owner', companyId: 'own' });
  await store.put('followup', { id: 'fu', name: 'Hello', subject: 'Hello', body: 'Hello' });
  await store.put('sequence', { id: 'seq', name: 'First words', steps: [{ stepNum: 1, followupId: 'fu' }] });
  await store.put('sequence', { id: 'own', name: 'Guests', eventId: 'ev', steps: [] });

  const ids = async (kind: ListKind, f: ListFilter): Promise<string[]> => {
    const answer = await app.api(previewList, { kind, f });
    return answer.ok ? answer.sample.map(({ id }) => id).toSorted() : [answer.error];
  };
  expect(await app.api(previewList, { kind: 'contact', f: {} })).toMatchObject({ count: 3, withEmail: 2, seqs: [{ id: 'seq' }] });
  expect(await ids('contact', { withEmail: true })).toEqual(['ann', 'cy']);
  expect(await ids('contact', { titles: 'owner, cfo', state: 'OH' })).toEqual(['ann']);
  expect(await ids('contact', { company: 'quill' })).toEqual(['cy']);
  expect(await ids('company', { industry: 'bakery, dairy', deals: true })).toEqual(['c2']);

  const make = (kind: ListKind, f: ListFilter, name = 'Owners'): Promise<object> => app.api(makeList, { name, kind, f, sequenceId: 'seq' });
  expect(await make('contact', {}, ' ')).toMatchObject({ ok: false, error: 'Give the list a name.' });
  expect(await make('contact', { titles: 'astronaut' })).toMatchObject({ ok: false, error: 'Nothing matches — widen the filter.' });
  const made = (await make('contact', { titles: 'owner' })) as { listId: string; parts: { text: string }[] };
  expect(made.parts.map(({ text }) => text)).toEqual([
    'List "Owners" made.',
    '2 people on it.',
    '1 enrolled in the sequence. 1 held back: do not contact.',
  ]);
  expect(await app.api(listMembers, { recordId: made.listId })).toMatchObject({ members: [{ id: 'ann' }, { id: 'cy' }] });
  expect(await make('contact', { titles: 'sales' }, 'Sales')).toMatchObject({
    parts: [{}, { text: '1 person on it.' }, { ok: false, text: 'Nobody was enrolled: nobody has an email' }],
  });
  await Promise.all(Array.from({ length: 501 }, (_, at) => person(`cold${at}`, { email: `kim@cold${at}.example`, jobTitle: 'Baker' })));
  await make('contact', { titles: 'baker' }, 'Bakers');
  const firstMails = (await store.find('scheduled_email', { sequenceId: 'seq' })).map(({ dueAt }) => dueAt);
  // However many they are, no two are written to at once.
  expect([firstMails.length, new Set(firstMails).size]).toEqual([502, 502]);
  const accountList = (await make('company', {}, 'All')) as { listId: string };
  expect(store.getLinked(accountList.listId).toSorted()).toEqual(['c1', 'c2']);

  await store.put('company', { id: 'c3', companyName: 'Nobody There', companyUrl: 'https://www.nobody.example/about' });
  const thin = await app.api(thinAccounts, { ids: 'c1' });
  expect(thin).toMatchObject({ companies: [{ id: 'c1', contacts: 2 }, { id: 'c3', domain: 'nobody.example' }, { id: 'c2' }], empty: 1 });
  expect(await app.api(thinAccounts, { q: 'nobody' })).toMatchObject({ companies: [{ id: 'c3' }] });
  expect(await app.api(addPeople, { people: [] })).toMatchObject({ parts: [{ ok: null, text: 'Nobody was ticked.' }] });
  const staged = { id: newId('Cont-'), firstName: 'Dee', lastName: 'Vance', companyId: 'c3', _pendingConfirm: true };
  await store.put('contact', staged);
  const people = [{ entityId: staged.id, record: staged }];
  expect(await app.api(addPeople, { people })).toMatchObject({ added: 1, failed: 0, parts: [{ ok: true }] });
  await app.close();
});

test('the first of many come in order, without the rest', async () => {
  const numbers = [5, 3, 9, 1, 3, 8, 0, 7];
  expect(await firstOf(numbers, 4, (a, b) => a - b)).toEqual([0, 1, 3, 3]);
  expect(await firstOf([2, 1], 4, (a, b) => a - b)).toEqual([1, 2]);
});
