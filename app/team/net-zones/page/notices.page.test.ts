import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { serve } from '#core/page/testing.ts';
import type { Summary } from '../shared/net-zone.ts';
import { tellNews } from './notices.ts';
import { _zvNzAnswer } from './zones.ts';

const told: string[] = [];
Object.assign(on, { showToast: ({ title }: { title: string }) => told.push(title) });

test('an agreement that waits is told once, and again after its wording has changed', () => {
  const zone = { id: 'z1', title: 'The pilot', role: 'owner', status: 'live', owner: {}, members: [], lastAt: '2026-02-03' };
  for (const waiting of [1, 1, 0, 1]) tellNews([{ ...zone, waiting } as unknown as Summary]);
  expect(told).toEqual(['An agreement waits on you', 'An agreement waits on you']);
});

test('an invite that is accepted by a double click is accepted once, and no failure is told', async () => {
  told.length = 0;
  let status = 'invited';
  serve({
    '/api/netzone/accept': () => {
      const answer = status === 'invited' ? { ok: true } : { ok: false, error: 'This invite was already answered.' };
      status = 'accepted';
      return answer;
    },
    '/api/netzone/list': { ok: true, zones: [] },
  });
  await Promise.all([_zvNzAnswer('z1', true), _zvNzAnswer('z1', true)]);
  expect(told).toEqual(['Accepted']);
});
