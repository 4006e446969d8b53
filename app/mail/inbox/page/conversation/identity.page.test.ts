import { expect, test } from 'vitest';
import { serve } from '#core/page/testing.ts';

serve({});
const { _mailCounterparty } = await import('./identity.ts');

test('who wrote a mail to a whole company is known without reading all whom it went to', () => {
  const to = Array.from({ length: 5000 }, (_, at) => `"Lee, Ann ${at}" <ann${at}@quill.example>`).join(', ');
  const before = performance.now();
  for (let row = 0; row < 500; row += 1)
    expect(_mailCounterparty({ dir: 'in', from: 'Eve <eve@oak.example>', to })).toBe('eve@oak.example');
  expect(performance.now() - before).toBeLessThan(1000);
});
