import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { root } from '../tools/build-page.ts';

/** Somewhat more than it was when the page was last made to start fast. */
const mostKilobytes = 310;
/** The names of what the second half brings are one text, not code to run, and grow with every feature. */
const announcedNames = /(["'`])(?:[\w$]+ ){100,}[\w$]+\1/g;

test('the first screen waits for little script', () => {
  const page = readFileSync(join(root, 'dist/index.html'), 'utf8');
  const scripts = [...page.matchAll(/<(?:script|link rel="modulepreload")[^>]* (?:src|href)="([^"]+\.js)"/g)].map(([, path = '']) => path);
  expect(scripts.length).toBeGreaterThan(0);
  const kilobytes =
    scripts.reduce((sum, path) => sum + readFileSync(join(root, 'dist', path), 'utf8').replace(announcedNames, '').length, 0) / 1000;
  expect(
    kilobytes,
    'Every start waits for this script. Move what the first screen does not show into its feature’s page/second-half.ts, or import it when it is first opened.',
  ).toBeLessThan(mostKilobytes);
});
