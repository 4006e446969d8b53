import { expect, test } from 'vitest';
import type { Answered } from '../feature.ts';
import { makeRouter } from './router.ts';

const entry = (path: string): Answered => ({ method: 'GET', path }) as Answered;

test.each([
  ['/api/company/list', '/api/company/list', {}],
  ['/api/company/a%2Fb', '/api/company/:id', { id: 'a/b' }],
  ['/api/company/list/x', '/api/:type/list/:id', { type: 'company', id: 'x' }],
  ['/api/company/', undefined, undefined],
  ['/api/company', undefined, undefined],
  ['/api/company/a/b', undefined, undefined],
])('%s is answered by %s', (path, pattern, named) => {
  const find = makeRouter(['/api/:type/list/:id', '/api/company/:id', '/api/company/list'].map(entry));
  const found = find('GET', path);
  expect([found?.entry.path, found?.named]).toEqual([pattern, named]);
  expect(find('POST', path)).toBe(undefined);
});

test('two answers to one route stop the start', () => {
  expect(() => makeRouter([entry('/api/:type/one'), entry('/api/:kind/one')])).toThrow('two answers to GET /api/:kind/one');
});
