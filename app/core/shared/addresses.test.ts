import { expect, test } from 'vitest';
import { address, noAddress } from './addresses.ts';

test('a service is reached where the configuration says, else at its public address, and one of our own may have none', () => {
  expect(address({}, 'openaiUrl')).toBe('https://api.openai.com/v1');
  expect(address({ openaiUrl: ' http://127.0.0.1:9/v1/ ' }, 'openaiUrl')).toBe('http://127.0.0.1:9/v1');
  expect(address({ aiProxyUrl: '' }, 'aiProxyUrl')).toBe('');
  expect(noAddress('aiProxyUrl')).toContain('zovira AI service');
});
