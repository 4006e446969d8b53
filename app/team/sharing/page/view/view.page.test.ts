import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { registerSection } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { SharedRoom } from '../../shared/share-routes.ts';

openFrame();
const { answers } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { contextOf } = await import('./context.ts');

const room = {
  id: 'r1',
  title: 'Marsvik',
  rootOriginId: 'theirs',
  ownerEmail: 'ann@quill.example',
  nodes: [
    {
      share: 'shared',
      entityType: 'company',
      label: 'Marsvik',
      originRef: { id: 'theirs' },
      payload: {
        id: 'theirs',
        industry: 'Fish',
        companyRevenue: 55_500_000,
        companyEmployees: '1200',
        founded: '1999-05-03',
        VAT: 'NO981',
        buyer: 'Dana',
        buyerRef: 'contact:Contact-7a11',
        teamSyncOff: true,
      },
    },
    { share: 'shared', entityType: 'contact', payload: { firstName: 'Dana', lastName: 'Castell', phone: '+47 55' } },
    { share: 'shared', entityType: 'opportunity', payload: { name: 'Renewal', stage: 'Proposal', amount: 9000 } },
    { share: 'context', entityType: 'note', payload: { text: 'Only for reference' } },
  ],
} as unknown as SharedRoom;

beforeEach(() => {
  const at = (type: string, page: string): object => ({ type, enabled: true, page, x: 1, y: 1, w: 6, h: 2 });
  const pages = {
    type: '__pages',
    pages: [
      { id: 'a', label: 'A' },
      { id: 'b', label: 'B' },
    ],
  };
  Object.assign(answers, {
    '/api/shared/room': { ok: true, room: structuredClone(room), nodes: structuredClone(room.nodes) },
    '/api/entity-layout/follow': { ok: true, following: true },
    '/api/entity-layout': {
      ok: true,
      layout: [at('company_details', 'a'), at('own_only', 'a'), at('opportunities', 'b'), at('contacts', 'b'), pages],
    },
    '/api/shared/room/owned': { ok: true, owned: { id: 'mine', name: 'Marsvik AS', type: 'company' } },
  });
});

test('a card sees what was shared, under the id of the user’s own record', () => {
  const context = contextOf(room);
  expect(on._roomEntityCtx(context)).toMatchObject({
    mode: 'room',
    type: 'company',
    id: 'theirs',
    record: { id: 'theirs', name: 'Marsvik', industry: 'Fish' },
  });
  expect(on._roomEntityCtx({ ...context, ownedId: 'mine' })).toMatchObject({
    id: 'mine',
    record: { id: 'mine', companyId: 'mine', name: 'Marsvik', industry: 'Fish' },
  });
});

test('the user’s own data fills gaps of a view and replaces nothing that was shared; a torn loader does no harm', async () => {
  const loads = (type: string, found: () => object): void => registerSection({ type, label: type, loadEntity: async () => found() });
  loads('one', () => ({ shared: ['own'], deals: ['own'], empty: ['own'] }));
  loads('two', () => {
    throw new Error('torn');
  });
  vi.spyOn(console, 'error').mockReturnValue();
  const context = { ...contextOf(room), empty: [] as string[] };
  await on._roomLoadCardData(room, context, ['one', 'two']);
  expect(context).toMatchObject({ ownedId: 'mine', deals: ['own'], empty: ['own'] });
  expect(context.shared).toHaveLength(3);
});

test('a shared view draws the cards that it can, its pages one below the other', async () => {
  registerSection({ type: 'own_only', label: 'Own', renderEntity: () => html`secret` });
  const mount = document.createElement('div');
  document.body.append(mount);
  await on.loadSharedRoom('r1', mount);
  const cards = [...mount.querySelectorAll<HTMLElement>('.card')].map(({ dataset, textContent }) => [
    dataset['edkey'],
    textContent.replace(/\s+/g, ' ').trim(),
  ]);
  expect(cards).toEqual([
    ['company_details', expect.stringMatching(/Fish.*\$55,500,000.*1,200.*5\/3\/1999VATNO981BuyerDanaName/)],
    ['opportunities', expect.stringMatching(/Renewal.*\$9,000.*Proposal/)],
    ['contacts', expect.stringMatching(/Dana Castell.*\+47 55/)],
  ]);
  expect(on._entityDetailState).toMatchObject({ scope: 'room', roomId: 'r1', type: 'company' });
  expect(on._entityDetailState?.layout?.find(({ type }) => type === 'opportunities')).toMatchObject({ y: 3 });
  const own = (on._entityDetailState = null);
  const late = on.loadSharedRoom('r1', mount);
  // As a page does that another one takes the place of.
  mount.style.display = 'none';
  await late;
  mount.dataset['roomfill'] = 'r1';
  await on.loadSharedRoom('r1');
  expect(on._entityDetailState).toBe(own);
  mount.style.display = '';
  answers['/api/shared/room'] = { ok: false, error: 'It is gone.' };
  await on.loadSharedRoom('r1', mount);
  expect(mount.textContent).toContain('It is gone.');
});

test('a share that could not be read is tried again, and one that has ended is not', async () => {
  const mount = document.createElement('div');
  const offers = async (more: object): Promise<number> => {
    answers['/api/shared/room'] = { ok: false, error: 'Not here.', ...more };
    await on.loadSharedRoom('r1', mount);
    return mount.querySelectorAll('button').length;
  };
  expect([await offers({}), await offers({ gone: true })]).toEqual([1, 0]);
});
