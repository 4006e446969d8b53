import { expect, test } from 'vitest';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { features } from '#features.server.ts';
import { idFields, nameParts, pasteFields } from '#zones/hub/shared/work-forms.ts';
import * as routes from '../../shared/targets/routes.ts';
import { publishWorkZone, shareWorkZone } from '../../shared/routes.ts';
import { workZones } from '../door.ts';
import { openPage, pull } from '../../../../../services/cloud/work-page.ts';
import { companiesOfList, matchNames, namesOf, type Accounts } from './match-names.ts';

const ben = 'ben@quill.example';

test('names are read as people paste them', () => {
  const pasted = '1) Marsvik Seafood\r\n- Harlow, Sons & Co\tISFJORD;isfjord\n\n• Orlick\n2024 Holdings\nx';
  expect(namesOf(pasted)).toEqual(['Marsvik Seafood', 'Harlow, Sons & Co', 'ISFJORD', 'Orlick', '2024 Holdings']);
  const fromOtherPrograms = '1.\tHarlow AG\n10.\tOrlick\n·        Isfjord\n– Neumann,\n"Lund, Inc."\n1 & 1';
  expect(namesOf(fromOtherPrograms)).toEqual(['Harlow AG', 'Orlick', 'Isfjord', 'Neumann', 'Lund, Inc.', '1 & 1']);
  const people = 'dana@Marsvik.example; "Berg, Mia" <mia@marsvik.example>\nben@gmail.com';
  expect(namesOf(people)).toEqual(['marsvik.example', 'ben@gmail.com']);
});

test('a name is matched by its website, else by its name; what several accounts share is left to the owner', () => {
  const book: { [cid: string]: string } = { a: 'Marsvik', b: 'Harlow', c: 'Harlow Ltd', d: 'Orlick' };
  const accounts: Accounts = {
    nameOf: (cid) => book[cid],
    allNamed: (name) => Object.keys(book).filter((cid) => book[cid]!.toLowerCase().startsWith(name.toLowerCase())),
    allAt: (site) => (site === 'https://marsvik.example/about' ? ['a'] : []),
  };
  expect(matchNames('https://marsvik.example/about\nMARSVIK\nHarlow\nNobody', accounts)).toEqual({
    matched: [{ cid: 'a', name: 'Marsvik', asked: 'https://marsvik.example/about' }],
    unsure: [{ asked: 'Harlow', options: [expect.objectContaining({ cid: 'b' }), expect.objectContaining({ cid: 'c' })] }],
    unmatched: ['Nobody'],
  });
  const people = [
    { id: 'p1', companyId: 'd' },
    { id: 'p2', companyId: 'gone', company: ' Marsvik ' },
    { id: 'p3', company: '' },
  ];
  expect(companiesOfList(['d', 'p1', 'p2', 'p3'], people, accounts)).toMatchObject({
    matched: [{ cid: 'a' }, { cid: 'd' }],
    people: 3,
    accounts: 1,
  });
});

test('each row of a pasted table is one account with its website', () => {
  const accounts: Accounts = { nameOf: () => 'Marsvik', allNamed: () => [], allAt: (site) => (site === 'marsvik.example' ? ['a'] : []) };
  const rows = [
    'Account\tWebsite\tCity',
    'Nordlys; Tromsø AS\twww.nordlys.example\tTromsø',
    'Marsvik AS\tmarsvik.example\tOslo',
    'Orlick\t\tKöln',
    'isfjord.example',
  ];
  const expected = {
    matched: [{ cid: 'a', asked: 'Marsvik AS' }],
    unmatched: ['Nordlys; Tromsø AS', 'Orlick', 'isfjord.example'],
    sites: [['Nordlys; Tromsø AS', 'www.nordlys.example'], expect.anything()],
  };
  expect(matchNames(rows.join('\r\n'), accounts)).toMatchObject(expected);
  // As a reader's list comes.
  expect(matchNames(rows.slice(1), accounts)).toMatchObject(expected);
  // People met at a fair are no accounts, nor is a heading one.
  const people = [
    'Name\tFirma\tE-Mail',
    'Mia Holm\tHartmann Kühlung GmbH\tmia@hartmann.example',
    'Bo Lind\tHartmann Kühlung GmbH\tbo@hartmann.example',
    'Jan Weiß\t\tjan@gmail.com',
    'Ida Stone\t\tida@marsvik.example',
  ];
  expect(matchNames(people.join('\n'), accounts)).toMatchObject({ matched: [{ cid: 'a' }], unmatched: ['Hartmann Kühlung GmbH'] });
  expect(matchNames('Account name\nOrlick\nHarlow', accounts)).toMatchObject({ unmatched: ['Orlick', 'Harlow'] });
});

test('targets are added from a pasted list, moved by the reader, and leave in a file that runs nothing', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  for (const [id, companyName] of Object.entries({ 'Comp-1': 'Marsvik Seafood', 'Comp-2': 'Isfjord AS', 'Comp-3': 'Isfjord' }))
    await app.store.put('company', { id, companyName });
  await app.api(shareWorkZone, { person: { email: ben, name: '=HYPERLINK("http://x")' }, accountId: 'Comp-1' });
  const { id } = app.use(workZones).find(ben)!;
  const rows = async () => (await app.api(routes.listTargets, { id })) as Extract<typeof routes.listTargets.answer, object>;

  const found = await app.api(routes.resolveTargets, { names: 'marsvik seafood\nIsfjord\nHarlow' });
  expect(found).toMatchObject({ matched: [{ cid: 'Comp-1' }], unsure: [{ options: [{}, {}] }], unmatched: ['Harlow'] });
  // Somebody made one meanwhile, and one is a place of the user's own life.
  await app.store.put('company', { id: 'Comp-4', companyName: 'Dr. Lind', space: 'life' });
  const items = [{ name: 'Harlow', website: 'harlow.example' }, { name: 'Harlow Ltd.' }, { name: 'Marsvik Seafood' }, { name: 'Dr. Lind' }];
  const made = await app.api(routes.createTargets, { id, items });
  expect(made).toMatchObject({ added: 2, already: 0, created: 1, ownLife: ['Dr. Lind'] });
  expect(await app.api(routes.addTargets, { id, cids: ['Comp-1', 'Comp-3', 'Comp-9'] })).toMatchObject({ added: 1, already: 1 });
  await app.api(publishWorkZone, { id });

  const { ask, send } = openPage(app, ben);
  const { payload } = await ask('roomGet');
  const targets = payload!.work!.accounts!.filter(({ target }) => target);
  expect(targets).toMatchObject([{ name: 'Harlow', target: { state: 'new' } }, { name: 'Isfjord' }, { name: 'Marsvik Seafood' }]);
  const ids = targets.map(({ cid }) => cid);
  // Merged since the page went up.
  await app.store.put('merged_record', { id: 'Comp-0', into: 'Comp-3' });
  const named = ids.map((cid) => (cid === 'Comp-3' ? 'Comp-0' : cid));
  await send('wz_bulk', { ...idFields([...named, ids[0]!, 'Comp-2']), state: 'Contacted', text: 'Left word', key: 'b1' });
  const talk = 'Elin: we need a second door. '.repeat(300).trim();
  await send('wz_paste', { accountId: 'Comp-1', kind: 'Call', ...pasteFields(talk), key: 'p1' });
  const names = Array.from({ length: 300 }, (_, at) => `A firm with a rather long name of its own, number ${at}`);
  const parts = nameParts([...names, 'Isfjord', 'marsvik seafood']);
  for (const part of [...parts, parts[0]!]) await send('wz_target_list', { ...part, key: 'l1', note: 'From the fair' });
  await pull(app, ben);

  const after = await rows();
  expect(after.rows.map(({ name, state, by }) => [name, state, by])).toEqual(
    ['Harlow', 'Isfjord', 'Marsvik Seafood'].map((name) => [name, 'contacted', '=HYPERLINK("http://x")']),
  );
  expect(after.asks).toMatchObject([{ found: 1, unsure: 1, missing: 300, note: 'From the fair', status: 'open' }]);
  expect(after.asks[0]!.names).toHaveLength(302);
  const notes = await app.store.find('note', { source: 'work_zone' });
  expect(notes.map(({ companyId, text }) => [companyId, text]).sort()).toEqual(ids.map((cid) => [cid, 'Left word']).sort());
  expect(await app.store.find('activity', { entityId: 'Comp-1' })).toMatchObject([{ activityType: 'call', notes: talk }]);
  const { csv } = (await app.api(routes.exportTargets, { id })) as { csv: string };
  expect(csv.split('\r\n')[1]).toMatch(/^Harlow,Reached out,"'=HYPERLINK/);

  // A state that it has already changes nothing, and what is taken off forgets where it stood.
  expect(await app.api(routes.setTargets, { id, cids: [...ids, 'Comp-2'], state: 'contacted' })).toMatchObject({ changed: 0 });
  expect(await app.api(routes.removeTargets, { id, cids: ['Comp-3', 'Comp-3', 'Comp-2'] })).toMatchObject({ removed: 1 });
  await app.api(routes.addTargets, { id, cids: ['Comp-3'] });
  expect((await rows()).rows[1]).toMatchObject({ name: 'Isfjord', state: 'new', by: '' });
  expect(await app.api(routes.finishAsk, { id, askId: 'l1' })).toMatchObject({ changed: true });
  expect(await app.api(routes.finishAsk, { id, askId: 'l2' })).toMatchObject({ changed: false });
  expect(await app.api(routes.setTarget, { id: 'Work-9', cid: 'Comp-1', state: 'new' })).toMatchObject({ error: 'that zone is not here' });

  // However many move, the record of their page is written once for them and once for the act.
  const before = app.store.tableVersion('work_zone');
  await send('wz_bulk', { ...idFields(ids), state: 'researching', text: 'Back to them', key: 'b2' });
  await pull(app, ben);
  expect((await rows()).rows.map(({ state }) => state)).toEqual(['researching', 'researching', 'researching']);
  expect(app.store.tableVersion('work_zone') - before).toBe(2);
});
