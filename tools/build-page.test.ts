import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { expect, onTestFinished, test } from 'vitest';
import { buildDocument } from './build-page.ts';

test('a page for people outside is one document, whatever texts its script holds', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-document-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'card.html'), '<html><head></head><body><script type="module" src="./card.ts"></script></body></html>');
  writeFileSync(join(folder, 'card.ts'), `import './card.css'; Object.assign(globalThis, { said: '</script><!-- $& ' as string });`);
  writeFileSync(join(folder, 'card.css'), 'p { color: teal }');
  const built = await buildDocument(join(folder, 'card.html'));
  expect(built).toMatch(/<style>p\{color:teal\}/);
  const page = { said: '' };
  runInNewContext(/<script>(.*?)<\/script>/s.exec(built)?.[1] ?? '', page);
  expect(page.said).toBe('</script><!-- $& ');
});
