import { expect, test } from 'vitest';
import type { Config } from '#core/shared/config.ts';
import { roomFor } from './call.ts';
import { aiReady } from './ready.ts';
import { _reportDedupe } from './report-dedupe.ts';
import { _aiFallbackChain, _aiMode } from './routing.ts';

test('an answer gets three times the room that it needs, within a ceiling', () => {
  expect([roomFor('prose', 320), roomFor('json', 2200.9), roomFor('brief', 3000), roomFor('poem')]).toEqual([1500, 6600, 8000, 1500]);
});

test.each<[Config, string, boolean]>([
  [{}, 'cloud', false],
  [{ aiMode: 'hybrid', aiLocalOnly: true, ollamaModel: 'mine' }, 'local', true],
  [{ aiMode: 'cloud', aiLocalOnly: true, aiModelLocal: 'mine' }, 'cloud', false],
  [{ aiProvider: 'ollama' }, 'local', true],
  [{ aiProvider: 'custom', aiCustomUrl: 'http://[::1]:8080' }, 'local', true],
  [{ aiProvider: 'custom', aiCustomUrl: 'http://localhost.example.com' }, 'cloud', true],
  [{ aiProvider: 'openai', aiCustomKey: 'of another' }, 'cloud', false],
  [{ aiProxyUrl: 'https://cloud.example/ai' }, 'cloud', true],
  [{ aiProxyUrl: 'https://cloud.example/ai', ownerCapable: true }, 'cloud', false],
])('with %j the mode is %s', (config, mode, ready) => {
  expect([_aiMode(config), aiReady(config)]).toEqual([mode, ready]);
});

test.each<[Config, string[]]>([
  [{}, ['openai', 'gemini']],
  [{ aiFallback: ['openai', 'OpenAI', 'ollama', 'anthropic'] }, ['openai']],
  [{ aiFallbackOn: false }, []],
  [{ aiMode: 'local' }, []],
])('with %j a failed call goes on to %j', (config, chain) => {
  expect(_aiFallbackChain({ aiAnthropicKey: 'a', aiOpenaiKey: 'o', aiGeminiKey: 'g', ...config }, 'Anthropic')).toEqual(chain);
});

test('a report that loops says each thing once, in any script', () => {
  const looped = [
    'Intro',
    '## Risks\nPrice.\n\nprice\n\nЦена.\n\n価格',
    '## Риски\nСрок.',
    '## Rivals\n[Company A] leads.',
    '## RISKS!\nAgain.',
    '## Next',
  ];
  expect(_reportDedupe(looped.join('\n'))).toBe(
    'Intro\n\n## Risks\nPrice.\n\nЦена.\n\n価格\n\n## Риски\nСрок.\n\n## Rivals\nNothing in the CRM data names a competitor on this account yet.',
  );
});

test('a report stands without the fence and the announcement that a model put around it', () => {
  const report = '## Risks\nPrice.';
  for (const written of [`\`\`\`markdown\n${report}\n\`\`\``, `Here is the report:\r\n\r\n\`\`\`md\r\n${report}`])
    expect(_reportDedupe(written)).toBe(report);
  expect(_reportDedupe(`${report}\n\n\`\`\`\nA sample\n\`\`\``)).toContain('```\nA sample\n```');
});
