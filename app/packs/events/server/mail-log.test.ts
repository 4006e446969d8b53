import { expect, test } from 'vitest';
import { statusOf } from './mail-log.ts';

const sentAt = '2030-03-05T09:00:00.000Z';
const later = '2030-03-06T09:00:00.000Z';
const clicked = { id: 't', sentAt, clickCount: 1, openCount: 2, lastOpenAt: later };

test.each([
  ['sent', 'sent', { ...clicked, clickCount: 0, lastOpenAt: '2030-03-05T09:00:03.000Z', openCount: 1 }, null, {}],
  ['opened', 'sent', { ...clicked, clickCount: 0 }, null, {}],
  ['clicked', 'sent', clicked, null, { status: 'inactive', leftCompanyAt: '2030-03-01' }],
  ['sent', 'sent', { ...clicked, clickSuspect: true }, null, {}],
  ['ooo', 'sent', { ...clicked, bounce: { kind: 'ooo', at: later } }, null, {}],
  ['delayed', 'sent', clicked, { kind: 'soft' }, {}],
  ['bounced', 'bounced', clicked, { kind: 'soft' }, {}],
  ['bounced', 'sent', { ...clicked, bounced: true }, null, {}],
  // It went to an address that the person has no longer, and nothing tracked it.
  ['bounced', 'bounced', null, null, { status: '', lastBounceAt: later }],
  ['left', 'sent', clicked, { kind: 'left' }, {}],
  ['left', 'sent', null, null, { status: 'Inactive', leftCompanyAt: later }],
] as const)('a mail is told as %s', (told, status, track, bounce, contact) =>
  expect(statusOf({ sentAt, status }, track, bounce, contact)).toBe(told),
);
