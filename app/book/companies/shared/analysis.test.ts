import { expect, test } from 'vitest';
import { _zvIcpVerdictParse } from './analysis.ts';

test.each([
  ['Fit: 78/100 — Moderate', { score: 78, grade: 'B', band: 'Moderate' }],
  ['ICP Score: 120, strong', { score: 100, grade: 'A', band: 'Strong' }],
  ['They profit from 3 plants. WEAK, 39 / 100', { score: 39, grade: 'F', band: 'Weak' }],
  ['Fit: 78', undefined],
])('the verdict of "%s"', (text, verdict) => expect(_zvIcpVerdictParse(text)).toEqual(verdict));
