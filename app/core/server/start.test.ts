import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { z } from 'zod';
import { route, type Route } from '#core/shared/route.ts';
import { answer } from './feature.ts';
import { startTestApp } from './testing.ts';
import { reasonOf } from './trouble.ts';

const double: Route<{ of: number; by: string }, { ok: true; all: string }> = route('POST', '/api/double/:by');

test('a route answers what fits its schema, refuses the rest, and outlives a failure inside', async () => {
  const app = await startTestApp([
    {
      routes: [
        answer(double, { of: z.number(), by: z.string() }, ({ of, by }) => {
          if (of === 0) throw new Error('nothing to double');
          return { ok: true, all: `${of * 2} by ${by}` };
        }),
      ],
    },
  ]);
  expect(await app.api(double, { of: 2, by: 'a/b' })).toEqual({ ok: true, all: '4 by a/b' });
  expect((await app.request('/api/double/x', { method: 'POST', body: '{"of":"2"}' })).status).toBe(400);
  expect(await app.api(double, { of: 0, by: 'x' })).toEqual({ ok: false, error: 'nothing to double' });
  await app.close();
});

test('a book that is open in one server can’t be opened by another', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'zovira-twice-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
  const first = await startTestApp([], { dataDir });
  const second = await startTestApp([], { dataDir }).catch((error: unknown) => reasonOf(error));
  expect(second).toContain('another program is using your data');
  await first.close();
  await (await startTestApp([], { dataDir })).close();
});

test('whoever types a figure that can’t be, or no text at all, reads what it must be', async () => {
  const keep: Route<{ everyDays: number | null; about: string }, { ok: true }> = route('POST', '/api/keep');
  const sent = { everyDays: z.int().min(1).max(365), about: z.string().trim().min(1) };
  const app = await startTestApp([{ routes: [answer(keep, sent, () => ({ ok: true }))] }]);
  const told = async (everyDays: number | null, about = 'x'): Promise<unknown> => Object(await app.api(keep, { everyDays, about })).error;
  expect(await Promise.all([7, 0, 400, 1.5, null].map((days) => told(days)))).toEqual([
    undefined,
    'Every days must be 1 or more.',
    'Every days must be 365 or less.',
    'Every days must be a whole number.',
    'Every days must be a number.',
  ]);
  expect(await told(7, ' ')).toBe('About must be filled in.');
  await app.close();
});
