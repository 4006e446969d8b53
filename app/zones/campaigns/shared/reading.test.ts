import { expect, test } from 'vitest';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { ZoneItem } from './items.ts';
import { band, behaviour } from './reading.ts';

const item = (kind = 'section', tab = 'Plan', parts: string[] = []): ZoneItem => ({ key: 'b', kind, title: tab, tab, source: '', parts });
const open = (day: string, more: Partial<Act> = {}): Act => ({ kind: 'tab', label: 'plan', ref: 'r1', at: `${day}T10:00:00Z`, ...more });
const days = [open('2026-02-01'), open('2026-02-01'), open('2026-02-02')];

test.for([
  ['seven seconds', 'none', { engageTab: { r1: { Plan: 7000 } } }],
  ['eight seconds', 'glanced', { engageTab: { r1: { Plan: 8000 } } }],
  ['one open and two minutes', 'read', { activity: days.slice(0, 1), engageTab: { r1: { Plan: 120_000 } } }],
  ['three opens on two days and a minute', 'studied', { activity: days, engageTab: { r1: { Plan: 60_000 } } }],
  ['another’s reading', 'none', { activity: days.map((act) => ({ ...act, ref: 'r2' })) }],
  ['an act that gives only the name', 'glanced', { activity: [open('2026-02-01', { ref: undefined, name: 'MIA Holm' } as Partial<Act>)] }],
] as const)('%s give %s', ([, wanted, zone]) => {
  expect(band(item(), behaviour(zone as Parameters<typeof behaviour>[0], 'r1', 'Mia Holm'))).toBe(wanted);
});

test('a request for a price counts for who made it, and an act without a name for nobody', () => {
  const quote: Act = { kind: 'quote', at: '2026-02-01T10:00:00Z', ref: 'r2', name: 'Ole' };
  const [asked, other] = ['r2', 'r1'].map((ref) => behaviour({ activity: [quote] }, ref, ''));
  expect([band(item('pricing'), asked), band(item('pricing'), other)]).toEqual(['studied', 'none']);
  expect(other).toMatchObject({ quoted: false, quotedByOther: true, visits: 0 });
  expect(behaviour({ activity: [{ ...quote, requested: false }] }, 'r2', '')).toMatchObject({ quoted: false });
  expect(behaviour({ activity: [{ kind: 'view', at: '2026-02-01' }] }, 'r1', '').visits).toBe(0);
  expect(behaviour({ viewLog: { r1: '2026-02-01' } }, 'r1', '').visits).toBe(1);
});
