import { expect, test } from 'vitest';
import { refreshPanel, showPanel } from '#core/page/panels.ts';
import { expose } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { sendAnalytics, type Deliverability, type SequenceRow } from '../../shared/analysis.ts';
import '../index.ts';
import { drawHead, drawHealth } from './draw.ts';
import { _epSeqToggle, drawSequences } from './report.ts';

test('a sequence that was opened stays open when the page is drawn anew', () => {
  const rates = { n: 1, opens: 0, clicks: 0, replies: 0, openRate: 0, clickRate: 0, replyRate: 0 };
  const step = { ...rates, step: 1, sends: 1, tplName: '', lastAt: '', matureN: 0 };
  const named = (label: string): SequenceRow =>
    ({ ...rates, key: label, label, seqId: '', sends: 1, tracked: 1, score: 0, clickScore: 0, steps: [step] }) as SequenceRow;
  const draw = (...names: string[]): boolean[] => {
    document.body.innerHTML = drawSequences(names.map(named)).text;
    return [...document.querySelectorAll<HTMLElement>('[data-epseq]')].map(({ hidden }) => Boolean(hidden));
  };
  expect(draw('Spring & summer', 'Autumn')).toEqual([true, true]);
  _epSeqToggle(document.querySelector<HTMLElement>('[data-epseq]')!.dataset['epseq']!);
  expect(draw('Autumn', 'Spring & summer')).toEqual([true, false]);
});

test('a figure of all time says in which year it begins', () => {
  const year = new Date().getFullYear();
  const since = (from: string): string => {
    document.body.innerHTML = drawHead({ window: { days: 3650, sends: 2, from }, seqNames: [], acctNames: [] }).text;
    return document.querySelector('.zva-about')?.textContent ?? '';
  };
  expect(since(`${year - 2}-10-04`)).toBe(`All time · 2 tracked sends since Oct 4, ${year - 2}`);
  expect(since(`${year}-01-01`)).toBe('All time · 2 tracked sends since Jan 1');
});

test('a key under another name than the usual ones is no fault to mend, as a missing record is', () => {
  const missing = { ok: false, unknown: false };
  const dns = { domain: 'kranz.example', freebie: false, mx: null, spf: missing, dkim: { ...missing, found: [] }, dmarc: null };
  document.body.innerHTML = drawHealth({ dns, findings: [], sending: { domains: [] } } as unknown as Deliverability).text;
  expect([...document.querySelectorAll('.dlv-chip')].map(({ textContent }) => textContent)).toEqual(['SPF · Fix', 'DKIM · Watch']);
});

test('the window moves on with the day, and not with each write', async () => {
  const { asked } = serve({});
  const reads = (): number => asked.filter(({ path }) => path === sendAnalytics.path).length;
  openFrame();
  expose({ _trackListRender: async () => {}, zvChart: { tips: () => {} } as never });
  await showPanel('analysis');
  await refreshPanel(new Set(['email_send']));
  expect(reads()).toBe(1);
  await refreshPanel(new Set(['*']));
  expect(reads()).toBe(2);
});
