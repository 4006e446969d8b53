import { expect, test } from 'vitest';
import { resolveNotifyState } from './notify-state.ts';

test.each([
  [{ unread: 3 }, {}, { green: true, count: 3 }],
  [{ latestShareAt: '2026-01-02', unread: 3 }, { lastSeenShareAt: '2026-01-02' }, { green: false, count: 3 }],
  [{ latestShareAt: '2026-01-02' }, {}, { green: true, red: false, updateVersion: '' }],
  [{ appUpdate: { available: true, version: '2.0' } }, {}, { green: false, red: true, updateVersion: '2.0' }],
])('%o after %o', (status, cursor, expected) => expect(resolveNotifyState(status, cursor)).toMatchObject(expected));
