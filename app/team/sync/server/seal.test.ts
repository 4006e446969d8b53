import { expect, test } from 'vitest';
import { newKeyPair } from '#team/sharing/server/door.ts';
import { expandTeam, type Teams } from '../shared/teams.ts';
import { open, recipientsFor, seal } from './seal.ts';

test('an envelope opens for its recipients, under its author’s name alone', async () => {
  const { e2ePrivKey, e2ePubKey } = await newKeyPair();
  const text = seal({ name: 'Harbor' }, [{ installId: 'ben', pub: e2ePubKey }], 'ann');
  expect(open(text, 'ben', e2ePrivKey, 'ann')).toEqual({ ok: true, obj: { name: 'Harbor' } });
  expect(open(text, 'ben', e2ePrivKey, 'cy')).toMatchObject({ ok: false });
  expect(open(text, 'cy', undefined, 'ann')).toEqual({ notMine: true });
  expect(open(text, 'ben', undefined, 'ann')).toEqual({ ok: false, error: 'this install has no private key loaded' });
  expect(open('zs1:{', 'ben', e2ePrivKey, 'ann')).toEqual({ ok: false, error: 'not a sealed envelope' });
  expect(() => seal({}, [{ installId: 'ben', pub: 'no key' }], 'ann')).toThrow();
});

test.each<[string, Teams, unknown]>([
  ['a report who sees everyone', { a: ['b'], b: '*' }, '*'],
  ['a cycle', { a: ['b'], b: ['a', 'c'] }, new Set(['b', 'c'])],
  ['six levels', { a: ['1'], 1: ['2'], 2: ['3'], 3: ['4'], 4: ['5'], 5: ['6'] }, new Set('12345')],
  ['no team', { b: ['a'] }, undefined],
])('a manager’s team with %s', (_, teams, reached) => expect(expandTeam(teams, 'a')).toEqual(reached));

test('a record goes to its audience, its author, the hub and the managers above the author', () => {
  const teams: Teams = { boss: ['lead'], lead: ['ann'], other: ['ben'], owner: '*' };
  expect(recipientsFor(['ben', ''], { author: 'ann', hub: 'hub', teams })).toEqual(['ben', 'ann', 'hub', 'boss', 'lead', 'owner']);
  expect(recipientsFor('org', { author: 'ann' })).toBeUndefined();
});
