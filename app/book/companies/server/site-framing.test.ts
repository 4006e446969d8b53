import { expect, test } from 'vitest';
import { allowsFraming } from './site-framing.ts';

test.each([
  [{}, true],
  [{ 'x-frame-options': 'SAMEORIGIN' }, false],
  [{ 'content-security-policy': "default-src *; frame-ancestors 'self' *.partner.example" }, false],
  [{ 'content-security-policy': 'frame-ancestors *', 'x-frame-options': 'DENY' }, true],
])('a site that answers with %o', (headers, allowed) => {
  expect(allowsFraming(new Headers(headers))).toBe(allowed);
});
