import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import type { Summary } from '../shared/net-zone.ts';
import { tellNews } from './notices.ts';

const told: string[] = [];
Object.assign(on, { showToast: ({ title }: { title: string }) => told.push(title) });

test('an agreement that waits is told once, and again after its wording has changed', () => {
  const zone = { id: 'z1', title: 'The pilot', role: 'owner', status: 'live', owner: {}, members: [], lastAt: '2026-02-03' };
  for (const waiting of [1, 1, 0, 1]) tellNews([{ ...zone, waiting } as unknown as Summary]);
  expect(told).toEqual(['An agreement waits on you', 'An agreement waits on you']);
});
