import { expect, test } from 'vitest';
import type { SequenceRow } from '../../shared/analysis.ts';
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
