import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { root } from '../tools/build-page.ts';
import { startApp } from './kit/app.ts';
import { barriers } from './kit/barriers.ts';
import { settled } from './kit/settled.ts';

const keysOfPages = (): string[] =>
  globSync('app/**/page/**/*.ts', { cwd: root, exclude: ['**/*.test.ts'] }).flatMap((file) =>
    [...readFileSync(join(root, file), 'utf8').matchAll(/\bpanel\(\{\s*key: '([\w-]+)'/g)].map(([, key = '']) => key),
  );

/** What a page shows when a value was written that isn't one. */
const noValue = /.{0,40}(?:\bundefined\b|\[object \w+\]|\bNaN\b|Invalid Date).{0,40}/;

/** What lies below the page's edge where nothing can be scrolled to bring it up, or in a box that was left no height. */
const outOfReach = `(() => {
  const pages = document.getElementById('pages');
  const edge = pages.getBoundingClientRect().bottom + 4;
  const scrolls = (inner) => {
    for (let box = inner.parentElement; box && box !== pages; box = box.parentElement) {
      const { overflowY } = getComputedStyle(box);
      if (overflowY === 'hidden' && !box.clientHeight) return false;
      if (box.scrollHeight > box.clientHeight + 1 && /auto|scroll/.test(overflowY)) return true;
    }
  };
  const below = [...pages.querySelectorAll('*')].filter((one) => !one.childElementCount && one.checkVisibility() && one.getBoundingClientRect().bottom > edge);
  return below.find((one) => one.clientWidth && !scrolls(one))?.outerHTML.slice(0, 200);
})()`;

/** What moves for ever: it keeps a processor busy as long as the page stands. */
const neverRests = `document.getAnimations().filter((one) => one.effect.getTiming().iterations === Infinity).map(({ animationName }) => animationName)`;

/** What a control would call, and isn't there: its code is loaded only with another page. */
const missing = `[...document.querySelectorAll('[onclick], [onchange], [oninput]')].flatMap((one) =>
  ['onclick', 'onchange', 'oninput'].flatMap((press) => {
    const name = /^\\w+(?=\\()/.exec(one.getAttribute(press) ?? '')?.[0];
    return name && !(name in globalThis) ? name : [];
  }),
)`;

async function faultsOf(page: Page): Promise<string[]> {
  const text = noValue.exec(await page.evaluate('document.body.innerText'));
  const cut: string | undefined = await page.evaluate(outOfReach);
  const moving: string[] = await page.evaluate(neverRests);
  const uncalled = new Set<string>(await page.evaluate(missing));
  return [
    ...[...uncalled].map((name) => `calls what isn’t there: ${name}`),
    ...moving.map((name) => `never rests: ${name}`),
    ...(text ? [text[0]] : []),
    ...(cut ? [`can’t be scrolled to: ${cut}`] : []),
    ...(await barriers(page)),
  ];
}

test('every page opens without a fault, shows values alone, and can be read and operated by everyone', async () => {
  await using app = await startApp({ companies: 20, arranged: true, packs: ['real_estate'] });
  const page = await app.open();
  const faults: Record<string, string[]> = {};
  let shown = 'the start';
  const note = (fault: string): void => void (faults[shown] ??= []).push(fault);
  page.on('pageerror', ({ message }) => note(message));
  page.on('response', (answer) => {
    if (answer.status() >= 400) note(`${answer.status()} ${answer.url()}`);
  });
  const keys = new Set(keysOfPages());
  expect(keys.size).toBeGreaterThan(40);
  for (shown of keys) {
    await page.evaluate(`goPanel(${JSON.stringify(shown)})`);
    await page.evaluate(settled);
    for (const fault of await faultsOf(page)) note(fault);
  }
  expect(faults).toEqual({});
}, 1_200_000);
