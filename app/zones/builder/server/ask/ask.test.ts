import { expect, test } from 'vitest';
import type { App } from '#core/server/app.ts';
import { features } from '#features.server.ts';
import { changeZones } from '#zones/desk/shared/routes.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { AskBundle } from '#zones/hub/shared/extras.ts';
import { previewZone, publishZone } from '#zones/hub/shared/zone.ts';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { scriptAi } from '../../../../../services/stand-ins/ai.ts';
import { askCase, askDocs, askGroup, askSet, askShelf, askStatus } from '../../shared/ask/routes.ts';
import { GROUP } from '../../shared/ask/rules.ts';
import { highlightsStatus, saveHighlights } from '../../shared/highlights.ts';
import { launchExtras, launchStart } from '../../shared/launch.ts';
import { caseKit } from './business-case.ts';

const said = (what: string): string => `${what} is what this document says, at some length.`;
const org = { entityType: 'org_resource', entityId: 'org' };
const blocks: Block[] = [
  { id: 'o', kind: 'overview', body: 'The cold room keeps every crate below zero.' },
  { id: 's', kind: 'section', body: 'Only Elin may know of the discount.', audIds: ['Cont-1'] },
  { id: 'p', kind: 'pricing', rows: [{ item: 'Cold room', price: '$ 9,000' }] },
];

async function book(app: App): Promise<void> {
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  await app.store.put('contact', { id: 'Cont-1', firstName: 'Elin', email: 'elin@marsvik.example', companyId: 'Comp-1' });
  const documents = {
    deck: org,
    brochure: org,
    plan: { entityType: 'company', entityId: 'Comp-1' },
    secret: { entityType: 'company', entityId: 'Comp-2' },
  };
  for (const [name, owner] of Object.entries(documents))
    await app.store.put('document', {
      id: name,
      filename: `${name}.pdf`,
      extractedText: said(name),
      textLength: said(name).length,
      ...owner,
    });
}

test('the chat is sent the ticked documents and no others, with what every reader of the page sees', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await book(app);
  const contacts = [{ id: 'Cont-1', name: 'Elin', email: 'elin@marsvik.example' }];
  const publish = async (): Promise<string> => {
    const answer = await app.api(publishZone, { entityId: 'Comp-1', contacts, blocks });
    return answer.ok ? answer.id : answer.error;
  };
  const bundle = (): AskBundle | null =>
    JSON.parse(String(world.cloud.db.prepare('SELECT ask FROM room_pages').pluck().get())) as AskBundle | null;
  const id = await publish();
  expect(bundle()).toBeNull();

  expect(await app.api(askShelf, { id })).toMatchObject({
    groups: ['Marketing', 'Presentation', GROUP],
    docs: [{ id: 'brochure' }, { id: 'deck' }, { id: 'plan', account: true }],
  });
  expect(await app.api(askDocs, { id, docs: ['deck', 'secret', 'plan', 'deck', 'gone'] })).toMatchObject({
    docsTicked: 2,
    needsPublish: false,
  });
  expect(await app.api(askSet, { id, on: true })).toMatchObject({
    on: true,
    live: false,
    needsPublish: true,
    sections: ['Overview', 'Pricing'],
  });
  await app.api(askCase, { id, on: true });
  await publish();
  const text = JSON.stringify(bundle());
  for (const [what, isIn] of Object.entries({ deck: true, plan: true, brochure: false, secret: false }))
    expect([what, text.includes(said(what))]).toEqual([what, isIn]);
  expect(text).toContain('below zero');
  const { content } = app.store.get('prospect_room', id)!;
  expect(text + JSON.stringify(content?.caseKit)).not.toContain('discount');
  expect(content?.caseKit).toMatchObject({ their: 'Marsvik Seafood', pricing: { rows: [{ item: 'Cold room' }] } });
  expect(await app.api(askStatus, { id })).toMatchObject({ live: true, needsPublish: false, caseNeedsPublish: false });

  await app.store.remove('document', 'deck');
  expect(await app.api(askStatus, { id })).toMatchObject({ needsPublish: true });
  await app.api(askCase, { id, on: false });
  expect(await app.api(changeZones, { op: 'update', ids: [id] })).toMatchObject({ done: 1 });
  expect(await app.api(askStatus, { id })).toMatchObject({ live: true, needsPublish: false, caseNeedsPublish: false });
  expect(JSON.stringify(bundle())).not.toContain(said('deck'));
  await app.api(askSet, { id, on: false });
  await publish();
  expect([bundle(), app.store.get('prospect_room', id)?.content?.ask]).toEqual([null, undefined]);

  // Another account's zone is offered the resource, never the account's file.
  expect(await app.api(askGroup, { docId: 'plan', group: 'Mine' })).toMatchObject({ ok: false });
  await app.api(askGroup, { docId: 'brochure', group: ' Leaflets ' });
  await app.api(askDocs, { id, docs: ['brochure', 'plan'] });
  await app.store.put('company', { id: 'Comp-3', companyName: 'Harbor' });
  expect(await app.api(launchStart, { companyId: 'Comp-3' })).toMatchObject({
    zone: null,
    resources: [{ id: 'brochure', on: true, group: 'Leaflets' }],
  });
});

test('a banner is written, kept and shown with the next publish, and a Work Zone has none', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const ai = await scriptAi(app);
  await book(app);
  const answer = await app.api(publishZone, { entityId: 'Comp-1', blocks });
  const id = answer.ok ? answer.id : '';
  ai.say({ json: { items: [{ title: 'Below zero!', line: 'Every crate stays below zero.', source: 'deck' }, { title: 'No' }] } });
  expect(await app.api(launchExtras, { id, highlights: true, ask: true, docs: ['deck'] })).toEqual({
    ok: true,
    ask: { on: true, resources: 1 },
    highlights: { count: 1, wrote: true },
    needsPublish: true,
  });
  expect(ai.asked[0]?.all).toContain(said('deck'));
  expect(ai.asked[0]?.all).not.toContain(said('secret'));
  const preview = await app.api(previewZone, { entityId: 'Comp-1', blocks });
  expect(preview.ok && preview.payload.highlights).toMatchObject([{ title: 'Below zero', source: 'deck' }]);
  await app.api(publishZone, { entityId: 'Comp-1', blocks });
  expect(await app.api(highlightsStatus, { id })).toMatchObject({ on: true, needsPublish: false });
  expect(await app.api(saveHighlights, { id, items: [{ title: 'Other', line: 'Something else entirely.' }], on: false })).toMatchObject({
    needsPublish: true,
  });

  await app.store.put('prospect_room', { id: 'Room-w', entityType: 'work_zone', variant: 'work' });
  expect(await app.api(saveHighlights, { id: 'Room-w', items: [], on: true })).toMatchObject({ ok: false });
  expect(await app.api(askSet, { id: 'Room-w', on: true })).toMatchObject({ error: 'Ask the zone is for customer zones.' });
  expect(await app.api(askStatus, { id: 'Room-w' })).toMatchObject({ eligible: false, docs: [], sections: [] });
});

test('what the business case tells of an account’s data is its summary, else what was typed', () => {
  const data = { text: '**A third less** is thrown away.' };
  const groups = [{ label: 'Rooms', metrics: [{ label: 'North', value: '2 °C' }] }];
  const items = [
    { title: 'Waste', summary: '', data },
    { title: 'Cold', summary: 'All are too warm.', data: { groups } },
    { title: 'Rooms', summary: '', data: { groups } },
  ];
  const context = { product: '', productInfo: '', products: [], industry: '', industryOf: () => '', seller: '', company: '', email: '' };
  expect(caseKit({ blocks: [{ kind: 'component', items }] }, context)?.points?.map(({ text }) => text)).toEqual([
    'A third less is thrown away.',
    'All are too warm.',
    'Rooms: North 2 °C',
  ]);
});
