import { beforeAll, beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';

let served: Served;
const deal = (id: string, outcome?: string): object => ({
  id,
  name: id,
  company: '',
  stage: 'x',
  closeDate: '',
  ...(outcome && { outcome }),
});
const toast = (): string => document.getElementById('toasts')?.textContent?.replace(/\s+/g, ' ') ?? '';

beforeAll(async () => {
  openFrame();
  served = serve({});
  await import('./second-half.ts');
  Object.assign(window, {
    _edtDef: (type: string) => ({ fields: type === 'rival' ? ['name', 'researchedDate'] : ['name'] }),
    _entityDetailState: null,
  });
});
beforeEach(openFrame);

test('only records made for competitors are researched', () => {
  expect([
    String(on._crResearchBtn({ type: 'rival', id: '1' })).includes('Research'),
    on._crResearchBtn({ type: 'boat', id: '1' }),
  ]).toEqual([true, '']);
});

test('decided deals are picked at once, and linking tells the new counts', async () => {
  served.answers = {
    '/api/competitor/find-deals': {
      ok: true,
      name: 'Nord',
      candidates: [deal('a', 'won'), deal('b'), deal('c', 'lost')],
      alreadyLinked: 0,
    },
    '/api/competitor/link-deals': { ok: true, linked: 1, counts: { faced: 3, won: 1, lost: 0 } },
  };
  await on._crFindDeals('rival', 'nord');
  expect([...document.querySelectorAll<HTMLInputElement>('#cfdOv input')].map((box) => box.checked)).toEqual([true, false, true]);
  document.querySelectorAll<HTMLInputElement>('#cfdOv input')[2]?.click();
  await on._cfdLink();
  expect(served.asked.at(-1)?.body).toEqual({ type: 'rival', id: 'nord', oppIds: ['a'] });
  expect(toast()).toContain('Linked 1 deal 3 faced · 1 won · 0 lost Run Research');
});

test('a search that finds nothing new says what is linked already', async () => {
  served.answers = { '/api/competitor/find-deals': { ok: true, name: '', candidates: [], alreadyLinked: 2 } };
  await on._crFindDeals('rival', 'nord');
  expect(document.getElementById('cfdOv')).toBeNull();
  expect(toast()).toContain('No past deals mention this competitor 2 already linked.');
});
