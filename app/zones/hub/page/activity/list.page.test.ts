import { expect, test } from 'vitest';
import { expose } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const acts = [
  { kind: 'question', isNew: true },
  { kind: 'question', answered: true },
  { kind: 'quote', quoteOpen: true },
  { kind: 'view' },
  { kind: 'view', byOwnSide: true },
];
const { asked } = serve({
  '/api/room/seen': { ok: true },
  '/api/room/inbox': { ok: true, items: acts.map((act) => ({ ...act, roomId: 'z1', at: '2026-01-02' })) },
});
await import('#core/page/ground.ts');
const focused: string[] = [];
expose({ _saRiFocus: (...entry: string[]) => void focused.splice(0, 2, ...entry) });
const { _edZoneActToggle } = await import('./list.ts');

test.each([
  ['unanswered', 2, 0],
  ['view', 1, 0],
  ['', 5, 1],
])('what a tile counts as "%s" is what it lists: %i; who reads all of it has seen what is new', async (filter, count, seen) => {
  Object.assign(window, { _edZoneActFilt: { z1: filter } });
  const place = Object.assign(document.createElement('div'), { id: 'edZoneAct_z1', hidden: true });
  document.body.append(place);
  await _edZoneActToggle(null, 'z1');
  expect(place.querySelectorAll('.two')).toHaveLength(count);
  expect(asked.filter(({ path }) => path === '/api/room/seen')).toHaveLength(seen);
  place.querySelector<HTMLElement>('.two')?.click();
  expect(focused).toEqual(['z1', '2026-01-02']);
  place.remove();
});
