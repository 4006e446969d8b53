import { expect, test } from 'vitest';
import shipped from '#frame/help/server/docs-kb.ts';
import { compileDocs } from './build-docs.ts';

test('the table that the server answers from is what docs/help compiles to', () => {
  expect(shipped, 'Run: node tools/node.js tools/build-docs.ts').toEqual(compileDocs());
});
