import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { root } from '../tools/build-page.ts';
import { startApp } from './kit/app.ts';

/** Written with `call`, or by hand into HTML that no type looks at. */
const written = [/\bcall\(\s*'([\w$]+)'/g, /\son[a-z]+=\\?["']\s*([\w$]+)\(/g];
/** Asked for through `on`, in files that import it. */
const importsOn = /import \{[^}]*\bon\b[^}]*\} from '[^']*\/handlers\.ts'/;
const throughOn = /(?<![\w$.])on\.([\w$]+)\(/g;

function namesAskedFor(): Map<string, string> {
  const asked = new Map<string, string>();
  for (const file of globSync(['*.html', 'app/**/{page,shared}/**/*.ts'], { cwd: root, exclude: ['**/*.test.ts', '**/testing.ts'] })) {
    const text = readFileSync(join(root, file), 'utf8').replace(/^\s*(?:\/?\*|\/\/).*$/gm, '');
    const patterns = importsOn.test(text) ? [...written, throughOn] : written;
    for (const pattern of patterns) for (const [, name = ''] of text.matchAll(pattern)) asked.set(name, file);
  }
  return asked;
}

test('every function that the page calls by name is there once its screens are loaded', async () => {
  const asked = namesAskedFor();
  expect(asked.size).toBeGreaterThan(20);
  await using app = await startApp();
  const page = await app.open();
  for (const file of globSync('assets/*.js', { cwd: join(root, 'dist') }))
    await page.addScriptTag({ url: `/${file.replaceAll('\\', '/')}`, type: 'module' });
  const missing = await page.evaluate(
    (names) => names.filter((name) => typeof (window as unknown as Record<string, unknown>)[name] !== 'function'),
    [...asked.keys()],
  );
  expect(missing.map((name) => `${name}, asked for in ${asked.get(name)}`)).toEqual([]);
});
