import { expect, test } from 'vitest';
import { _trackOpenSuspect, type TrackedOpens } from './open-suspect.ts';

test('an open within seconds of the send is a machine’s, unless a later one follows', () => {
  const sent = Date.parse('2026-09-01T10:00:00Z');
  const cases: [opens: TrackedOpens, suspect: boolean][] = [
    [{ lastOpenAt: '2026-09-01T10:00:03Z' }, true],
    [{ firstOpenAt: sent / 1000 + 3 }, true],
    [{ firstOpenAt: '2026-09-01T10:00:03Z', lastOpenAt: String(sent + 7_200_000) }, false],
    [{ lastOpenAt: sent }, false],
    [{ lastOpenAt: 'soon' }, false],
    [{ lastOpenAt: sent + 3000, openCount: 0 }, false],
  ];
  for (const [opens, suspect] of cases)
    expect(_trackOpenSuspect({ sentAt: sent, openCount: 2, ...opens }), JSON.stringify(opens)).toBe(suspect);
});
