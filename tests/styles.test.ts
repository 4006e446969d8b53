import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import postcss from 'postcss';
import { expect, test } from 'vitest';
import { root } from '../tools/build-page.ts';

/** For each class that `pattern` finds in these files, the features in which it does. */
function featuresByClass(files: string, pattern: RegExp): Map<string, Set<string>> {
  const found = new Map<string, Set<string>>();
  for (const file of globSync(files, { cwd: root, exclude: ['**/*.test.ts'] })) {
    const feature = /^app.(.+?).page\b/.exec(file)?.[1] ?? '';
    for (const [, names = ''] of readFileSync(join(root, file), 'utf8').matchAll(pattern)) {
      for (const name of names.split(' ')) found.set(name, (found.get(name) ?? new Set()).add(feature));
    }
  }
  return found;
}

// A feature's style sheet comes with its first screen and then stays: such a fault shows only after a visit there.
test('no feature styles a bare class that another feature writes', () => {
  const styled = featuresByClass('app/**/page/**/*.css', /^\.([\w-]+)(?:,| \{)$/gm);
  const written = featuresByClass('app/**/page/**/*.ts', /class(?:="|: '|Name = ')([^"'$]*)/g);
  const clashes = [...styled].flatMap(([name, owners]) => {
    const others = owners.has('core') ? [] : [...(written.get(name) ?? [])].filter((feature) => !owners.has(feature));
    return others.map((feature) => `.${name} is styled by ${[...owners].join()} and written by ${feature}`);
  });
  expect(styled.size).toBeGreaterThan(100);
  expect(clashes, 'Give the class a name of its own, or move what both need into app/core/page/style.').toEqual([]);
});

/** A selector in two: the elements around, and what it says of the styled one. Brackets belong to what they stand behind. */
function around(selector: string): [around: string, styled: string] {
  let plain = selector;
  const blank = (brackets: string): string => '.'.repeat(brackets.length);
  for (let before = ''; before !== plain;) [before, plain] = [plain, plain.replace(/\([^()]*\)/g, blank)];
  const at = /[^\s>+~]*$/.exec(plain)!.index;
  return [selector.slice(0, at), selector.slice(at)];
}

/** Those of the screen: what is only printed has no keys to wait for. */
function allSelectors(): string[] {
  const found: string[] = [];
  for (const file of globSync('app/**/page/**/*.css', { cwd: root })) {
    const sheet = postcss.parse(readFileSync(join(root, file), 'utf8'));
    sheet.walkAtRules('media', (rule) => void (rule.params === 'print' && rule.remove()));
    sheet.walkRules(({ selectors }) => void found.push(...selectors));
  }
  return found;
}

// The browser can't tell whom such a rule concerns: each key and each new row would style the whole window anew.
test('what a rule styles after a :has() is named by its class, its id or its kind', () => {
  const rules = allSelectors();
  const vague = rules.filter((selector) => {
    const [others, styled] = around(selector);
    return others.includes(':has(') && /^(\*|:(?!is|where))|::first-letter/.test(styled);
  });
  expect(rules.length).toBeGreaterThan(1000);
  expect(vague).toEqual([]);
});

// Each key typed into a text that shows a hint while it is empty would have the browser ask such a rule of the whole window again.
test('no rule asks by :has() whether something is :empty, only whether it holds an element', () => {
  const asking = allSelectors().flatMap((selector) => selector.match(/:has\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\)/g) ?? []);
  expect(asking.length).toBeGreaterThan(100);
  expect(asking.filter((one) => one.includes(':empty'))).toEqual([]);
});

// Once such a rule was asked, whatever changes anywhere has the browser go through the whole window. `standsOnFloor` tells what is there.
test('no rule asks the whole window by :has() how something in it looks', () => {
  expect(allSelectors().filter((selector) => /(?:^|[ >])(?:html|body|:root)\b[^ >]*:has\(/.test(around(selector)[0]))).toEqual([]);
});
