import { expect, test } from 'vitest';
import type { Touch } from '../../shared/contact-relationship.ts';
import { dot, labelOf } from './touch.ts';

const date = '2026-05-10T12:00:00Z';
const of = (given: Partial<Touch>): Touch => ({ type: 'sent', date, ...given });

test.each<[Partial<Touch>, string]>([
  [{}, 'Sent'],
  [{ type: 'open', suspect: true }, 'Opened (auto?)'],
  [{ type: 'open' }, 'Opened'],
  [{ type: 'meeting', subject: 'Site visit' }, 'Site visit'],
  [{ type: 'activity', channel: 'activity', actType: 'intro_call', attempt: true }, 'Intro call (no answer)'],
  [{ type: 'activity', channel: 'activity', actType: 'webinar' }, 'Webinar'],
  [{ type: 'activity', channel: 'activity' }, 'Activity'],
  [{ type: 'sent', channel: 'note' }, 'Note'],
])('%o reads %s', (touch, label) => {
  expect(labelOf(of(touch))).toBe(label);
});

test('a dot stands where its time falls; all at one instant stand in the middle', () => {
  const start = Date.parse('2026-05-10T00:00:00Z');
  const left = (touch: Touch, length: number): string | undefined => /left:([\d.]+)%/.exec(String(dot(touch, { start, length })))?.[1];
  expect([left(of({}), 86_400_000), left(of({}), 0), dot(of({ date: 'soon' }), { start, length: 1 })]).toEqual(['50.00', '50', '']);
});
