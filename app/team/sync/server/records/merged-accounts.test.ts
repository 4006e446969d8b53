// One merges an account that others have, share or keep to themselves.
import { expect, test } from 'vitest';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { exchange, startTeam } from '../../../../../services/cloud/testing-team.ts';
import { flagRecords, setReach } from '../../shared/routes.ts';

const people = ['ann@quill.example', 'ben@quill.example', 'cleo@quill.example'] as const;

test.each([
  ['into an account that its owner can’t see', false],
  ['while its owner keeps it to themselves', true],
])('an account that a colleague merges %s stays, and comes back to the colleague with all that is filed there', async (_, isKept) => {
  await using team = await startTeam(people);
  const [ann, ben, cleo] = team.installs;
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await ann.store.put('contact', { id: 'Contact-1', firstName: 'Dee', companyId: 'Comp-1' });
  await exchange(ann, ben, cleo);
  if (isKept) await ann.api(flagRecords, { type: 'company', ids: ['Comp-1'], off: true });
  const shareWith = isKept ? 'org' : [cleo.loadConfig().installId!];
  await ben.store.put('company', { id: 'Comp-2', companyName: 'Harbour', shareWith });
  await ben.api(dupesMerge, { type: 'company', keepId: 'Comp-2', mergeIds: ['Comp-1'] });
  await exchange(ann, ben, cleo);
  if (isKept) await ann.api(flagRecords, { type: 'company', ids: ['Comp-1'], off: false });
  for (let round = 0; round < 3; round += 1) await exchange(ann, ben, cleo);
  const found = team.installs.map(({ store }) => [
    store.get('company', 'Comp-1')?.companyName,
    store.get('contact', 'Contact-1')?.companyId,
  ]);
  const expected = ['Harbor Freight', isKept ? 'Comp-2' : 'Comp-1'];
  expect(found).toEqual([expected, expected, expected]);
});

test('an account that is merged takes its old copies along, and lets nobody new into the colleague’s account that it is merged into', async () => {
  await using team = await startTeam(people);
  const [ann, ben, cleo] = team.installs;
  const [annsId, bensId] = [ann, ben].map((app) => app.loadConfig().installId!) as [string, string];
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight', shareWith: [bensId] });
  await ben.store.put('company', { id: 'Comp-2', companyName: 'Harbour', shareWith: 'org' });
  await cleo.store.put('company', { id: 'Comp-4', companyName: 'Quayside' });
  await ben.store.put('company', { id: 'Comp-3', companyName: 'Quay Side' });
  await exchange(ann, ben, cleo);
  await ben.api(dupesMerge, { type: 'company', keepId: 'Comp-1', mergeIds: ['Comp-2'] });
  await ben.api(setReach, { type: 'company', id: 'Comp-3', shareWith: [annsId], keep: false });
  await cleo.store.put('contact', { id: 'Contact-1', firstName: 'Dee', companyId: 'Comp-3' });
  await ben.api(dupesMerge, { type: 'company', keepId: 'Comp-4', mergeIds: ['Comp-3'] });
  // Some of it is told a moment later.
  const companies = async (): Promise<string[]> => {
    await exchange(ann, ben, cleo);
    return team.installs.map(({ store }) =>
      store
        .findLite('company', [])
        .map(({ id }) => id)
        .toSorted()
        .join(),
    );
  };
  const expected = ['Comp-1,Comp-4', 'Comp-1,Comp-4', 'Comp-4'];
  await expect.poll(companies).toEqual(expected);
  for (let round = 0; round < 2; round += 1) expect(await companies()).toEqual(expected);
  expect(cleo.store.get('contact', 'Contact-1')).toMatchObject({ companyId: 'Comp-4' });
});
