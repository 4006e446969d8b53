import { afterEach, expect, test, vi } from 'vitest';
import { _bzDocRows } from './documents.ts';

afterEach(() => vi.unstubAllEnvs());

test('buyers read the day on which a document was filed by their agent’s calendar', () => {
  vi.stubEnv('TZ', 'Pacific/Auckland');
  const document = { id: 'Doc-1', filename: 'Disclosure.pdf', uploadedAt: '2026-12-31T20:00:00.000Z' };
  expect(_bzDocRows([document])).toMatchObject([{ label: 'Disclosure', when: '2027-01-01' }]);
});
