import type { IncomingMessage } from 'node:http';
import { expect, test } from 'vitest';
import { callerAddress } from './caller-address.ts';

test.each([
  ['behind a proxy', 'https://zovira.example', '127.0.0.1', '6.6.6.6, 203.0.113.9', '203.0.113.9'],
  ['from elsewhere, with a header of its own', 'https://zovira.example', '203.0.113.9', '6.6.6.6', '203.0.113.9'],
  ['without a proxy', 'http://127.0.0.1:3200', '127.0.0.1', '6.6.6.6', '127.0.0.1'],
  ['from this machine', 'https://zovira.example', '::1', undefined, '::1'],
])('a request %s', (_, address, remoteAddress, forwarded, expected) => {
  const request = { headers: { 'x-forwarded-for': forwarded }, socket: { remoteAddress } } as unknown as IncomingMessage;
  expect(callerAddress(request, { address })).toBe(expected);
});
