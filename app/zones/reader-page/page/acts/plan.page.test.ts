import { expect, test } from 'vitest';
import { html } from '#core/page/html.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import { tabsOf } from '#zones/hub/shared/tabs.ts';
import { planStrip } from './plan.ts';

test('what is next on a plan stands behind the latest calls, and not behind a year of them', () => {
  const autoEvents = Array.from({ length: 12 }, (_, at) => ({
    id: `c${at}`,
    title: `Call ${at}`,
    at: `2026-01-${at + 10}`,
    kind: 'call' as const,
  }));
  const shown = (calls: number): string[] => {
    const box = document.createElement('div');
    box.innerHTML = html`${planStrip({ autoEvents: autoEvents.slice(0, calls), tasks: [{ id: 't1', label: 'Sign' }] }, '')}`.text;
    return Array.from(box.querySelectorAll('.zp-plan > .zp-steps li, summary'), ({ textContent }) => textContent.trim().slice(0, 12));
  };
  expect(shown(4)).toHaveLength(5);
  expect(shown(12)).toEqual(['Earlier (9)', 'Call 9Jan 19', 'Call 10Jan 2', 'Call 11Jan 2', 'Sign']);
});

test('a call without notes has no section, and its step leads nowhere', () => {
  const notes = (id: string, body: string): Block => ({ kind: 'notes', title: id, note: 'Jan 10, 2026', callIds: [id], body });
  const blocks = [notes('Demo', ''), notes('Visit', 'Two doors.')];
  const autoEvents = blocks.map(({ title = '' }) => ({ id: title, title, at: '2026-01-10', kind: 'call' as const }));
  const box = document.createElement('div');
  box.innerHTML = html`${planStrip({ autoEvents, blocks }, '')}`.text;
  expect(Array.from(box.querySelectorAll('button'), ({ textContent }) => textContent)).toEqual(['Visit']);
  expect([...tabsOf(blocks).keys()]).toEqual(['Visit']);
});

test('a call of another year tells its year, for its day may be yet to come in this one', () => {
  const year = new Date().getFullYear();
  const autoEvents = [year - 1, year].map((of) => ({ id: `${of}`, title: 'Call', at: `${of}-03-20`, kind: 'call' as const }));
  const box = document.createElement('div');
  box.innerHTML = html`${planStrip({ autoEvents }, '')}`.text;
  expect(Array.from(box.querySelectorAll('small'), ({ textContent }) => textContent)).toEqual([`Mar 20, ${year - 1}`, 'Mar 20']);
});
