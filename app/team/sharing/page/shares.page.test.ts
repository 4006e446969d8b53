import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { serve } from '#core/page/testing.ts';

const served = serve({});
await import('./second-half.ts');
const section = SECTION_REGISTRY['shared_with']!;
const ids = (rooms: readonly { id: string }[] = []): string[] => rooms.map(({ id }) => id);

test('a record knows the views that reached its people, by their company or by themselves, and its own', async () => {
  const rooms = [
    { id: 'by-company', collaborators: [{ company: 'MARSVIK' }] },
    { id: 'by-person', collaborators: [{ contactId: 'p1' }] },
    { id: 'own', rootOriginId: 'c1', collaborators: [{ name: 'Bo' }] },
    { id: 'nameless', collaborators: [{ company: '' }] },
  ];
  Object.assign(served.answers, {
    '/api/shared/rooms': { ok: true, rooms },
    '/api/entity-links/c1': { ok: true, links: [{ entityType: 'contact', entityId: 'p1' }] },
  });
  const load = (record: object): Promise<Partial<CardContext> | void> =>
    section.loadEntity!({ id: 'c1', record } as unknown as CardContext);
  const loaded = (await load({ id: 'c1', companyName: 'Marsvik' })) ?? {};
  expect([ids(loaded.sharedRooms), ids(loaded.myShares), loaded.zoneShares]).toEqual([['by-company', 'by-person'], ['own'], []]);
  expect(ids((await load({ id: 'c1' }))?.sharedRooms)).toEqual(['by-person']);
});

test('a view of the record that its own people see is listed once', async () => {
  const room = { id: 'own', title: 'Marsvik', rootOriginId: 'c1', collaborators: [{ name: 'Bo', company: 'Marsvik' }] };
  served.answers['/api/shared/rooms'] = { ok: true, rooms: [room] };
  const context = { id: 'c1', record: { id: 'c1', companyName: 'Marsvik' } } as unknown as CardContext;
  const holder = document.createElement('div');
  holder.innerHTML = String(section.renderEntity?.({ ...context, ...(await section.loadEntity!(context)) }));
  expect(holder.querySelectorAll('.li')).toHaveLength(1);
});

test('the recipients of a view stand by their company; who has none, and no name, is still shown', () => {
  const holder = document.createElement('div');
  const room = {
    id: 'r1',
    collaborators: [
      { name: 'Ann', email: 'ann@x.io', company: 'Birch', status: 'joined' },
      { contactId: 'p2' },
      { name: 'Bo', partnerRef: 'Birch' },
    ],
  };
  holder.innerHTML = String(section.renderRoom?.({ mode: 'room', room } as unknown as CardContext));
  expect([...holder.querySelectorAll('h3')].map(({ textContent }) => textContent)).toEqual(['Shared with Birch', 'Shared with No company']);
  expect([...holder.querySelectorAll('.li')].map((line) => line.textContent?.replace(/\s+/g, ' ').trim())).toEqual([
    'AAnn ann@x.io · joined×',
    'BBo pending×',
    '?Unknown pending×',
  ]);
});

test('a record finds its shared views by their root, by the mark of its copy or by name, and never a conversation', async () => {
  served.answers['/api/shared/rooms'] = {
    ok: true,
    rooms: [
      { id: 'root', rootOriginId: 'c1' },
      { id: 'partner', partnerCompanyId: 'c1' },
      { id: 'copied' },
      { id: 'named', title: 'MARSVIK, Inc.' },
      { id: 'labelled', rootLabel: 'Marsvik inc' },
      { id: 'dm_1', rootOriginId: 'c1' },
      { id: 'chat', isDm: true, title: 'Marsvik Inc' },
      { id: 'other', title: 'Marsvik' },
      { id: 'nameless' },
    ],
  };
  expect(ids(await on._shareResolveRooms('c1', { companyName: 'Marsvik Inc', sharedFromRoom: 'copied' }))).toEqual([
    'root',
    'partner',
    'copied',
    'named',
    'labelled',
  ]);
  expect(ids(await on._shareResolveRooms('c2'))).toEqual([]);
});
