import { expect, onTestFinished, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { triggerMatches } from '#outreach/automations/shared/triggers.ts';
import type { Act } from '../../shared/acts.ts';
import { zoneActivity } from '../door.ts';
import { raiseForExpiries } from './rule-events.ts';

test('a rule hears once of a first visit, of five minutes’ reading and of the last week, and nothing of the team', async () => {
  const fired: string[] = [];
  const listener = provide(rules, () => ({
    _engRulesEval: async () => {},
    async _autoEvalEvent(type, subject, details = {}) {
      if (triggerMatches({ type, zoneKind: 'customer' } as Parameters<typeof triggerMatches>[0], subject, details)) fired.push(type);
    },
  }));
  const app = await startTestApp([...features, { services: [listener] }]);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'c1' });
  const viewers = { elin: { name: 'Elin' }, ben: { kind: 'team' } };
  await app.store.put('prospect_room', { id: 'z1', entityId: 'c1', roomToken: 't', expiresAt: '2026-03-20', content: { viewers } });

  const pulls: [minutes: number, ...acts: Omit<Act, 'at'>[]][] = [
    [2, { kind: 'view', ref: 'elin' }, { kind: 'view', ref: 'ben' }, { kind: 'view', ref: 'elin' }],
    [6],
    [9, { kind: 'quote', ref: 'elin' }, { kind: 'quote', ref: 'elin', requested: true }],
  ];
  for (const [minutes, ...acts] of pulls) {
    const items = acts.map((act, n) => ({ ...act, at: `${minutes}.${n}` }));
    await app.use(zoneActivity)._roomMergeItems({}, { id: 'z1' }, { items, engage: { elin: minutes * 60_000, ben: minutes * 60_000 } });
  }
  for (const day of ['01', '14', '14', '15']) {
    app.now = () => Date.parse(`2026-03-${day}`);
    await raiseForExpiries(app);
  }
  expect(fired.filter((type) => type.startsWith('zone.'))).toEqual(['zone.view', 'zone.dwell', 'zone.quote', 'zone.expiring']);
});
