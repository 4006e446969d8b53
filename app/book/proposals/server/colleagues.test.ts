import { expect, test } from 'vitest';
import type { TestApp } from '#core/server/testing.ts';
import { exchange, startTeam } from '../../../../services/cloud/testing-team.ts';
import { saveProposal } from '../shared/proposal.ts';

test('quotes that colleagues save on one deal at the same time are all kept, and one that a customer holds keeps its number', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'cal@quill.example']);
  const apps: TestApp[] = [...team.installs];
  const [ann, ben, cal] = team.installs;
  await ann.store.put('company', { id: 'Comp-quay', companyName: 'North Quay' });
  await ann.store.put('opportunity', { id: 'Opp-docks', name: 'Docks', companyId: 'Comp-quay', stage: 'Proposal' });
  const save = (app: TestApp, label: string, version?: number) =>
    app.api(saveProposal, { oppId: 'Opp-docks', lines: [{ name: label, unitPrice: 5 }], label, ...(version && { version }) });
  const quotes = () =>
    apps.map(({ store }) => (store.get('opportunity', 'Opp-docks')?.proposals ?? []).map(({ v, label }) => `${v} ${label}`).join());
  const meet = async () => {
    for (let round = 0; round < 4; round += 1) await exchange(...apps);
  };
  await save(ann, 'First');
  await meet();
  expect(quotes()).toEqual(['1 First', '1 First', '1 First']);

  await save(ann, 'Ann');
  await save(ben, 'Ben');
  await save(cal, 'Cal');
  await meet();
  const [all = '', ...others] = quotes();
  expect(others).toEqual([all, all]);
  expect(all.replaceAll(/\d /g, '').split(',').toSorted()).toEqual(['Ann', 'Ben', 'Cal', 'First']);
  expect(new Set(all.match(/\d/g)).size).toBe(4);

  const last = all.split(',').length;
  await save(ann, 'Draft');
  const { version } = (await save(ben, 'Sent')) as { version: number };
  await ben.api(saveProposal, { oppId: 'Opp-docks', lines: [{ name: 'Sent', unitPrice: 5 }], version, markUsed: true });
  await save(ann, 'Draft 2');
  await meet();
  expect(new Set(quotes()).size).toBe(1);
  expect(quotes()[0]).toContain(`${last + 1} Sent`);
  expect(quotes()[0]).toMatch(/\d Draft,|\d Draft$/);
});
