import { expect, onTestFinished, test, vi } from 'vitest';
import { hex, mail } from './look.ts';
import { deal, parsePairs, sourceOf, tidy } from './words.ts';

const pair = (pain: string): object => ({ pain, answer: 'One screen shows every cold room.' });

test('pairs are read from a model’s answer, each once, and a lone one is none', () => {
  expect(
    parsePairs(`Here: ${JSON.stringify([pair('**Spoiled goods**'), pair('spoiled GOODS'), pair('Night shifts'), pair('short')])}`),
  ).toEqual([pair('Spoiled goods'), pair('Night shifts')]);
  expect(parsePairs(JSON.stringify([pair('Spoiled goods'), pair('spoiled goods')]))).toEqual([]);
  expect([parsePairs('None.'), parsePairs('[broken')]).toEqual([[], []]);
});

test('pairs are dealt one to each step first, then in turn', () => {
  const rows = Array.from({ length: 12 }, (_, at) => ({ pain: `p${at}`, answer: '' }));
  const dealt = (count: number, live: Parameters<typeof deal>[1]): Record<string, string> =>
    Object.fromEntries(Object.entries(deal(rows.slice(0, count), live)).map(([key, own]) => [key, own.map(({ pain }) => pain).join()]));
  const all = ['fit', 'ready', 'examples', 'unseen', 'pricing'] as const;
  expect(dealt(1, all)).toEqual({ fit: 'p0' });
  expect(dealt(4, ['ready', 'pricing'])).toEqual({ ready: 'p0,p1,p2', pricing: 'p3' });
  expect(dealt(12, all)).toEqual({ fit: 'p0,p1,p2', ready: 'p3,p4,p5', examples: 'p6,p7', unseen: 'p8', pricing: 'p9' });
});

test('a paragraph loses its greeting and marks, and is cut at a sentence', () => {
  const sentence = 'You told us that the night shift loses an hour to paper lists every day. ';
  expect(tidy(`"Hi Mia, ${sentence}"`)).toBe(sentence.trim());
  expect(tidy(sentence.repeat(9))).toBe(sentence.repeat(5).trim());
  expect([tidy('None.'), tidy('x'.repeat(59))]).toEqual(['', '']);
  expect(tidy(`Nonetheless, ${sentence}`)).toContain('Nonetheless');
});

test('the notes give priorities and the two latest meetings', () => {
  const calls = ['2026-01-01', '2026-03-01', '2026-02-01'].map((at) => ({ at: `${at}T08:00:00Z`, summary: `Met  on ${at}` }));
  const source = sourceOf({ brief: { priorities: ['Fewer losses [mail, 3 May]', { text: 'Two more sites' }], tech: [] }, calls });
  expect(source).toBe(
    'THEIR PRIORITIES:\n- Fewer losses\n- Two more sites\nFROM A MEETING ON 2026-03-01:\nMet on 2026-03-01\nFROM A MEETING ON 2026-02-01:\nMet on 2026-02-01',
  );
});

test('a meeting in the evening is told under its own day', () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  onTestFinished(() => void vi.unstubAllEnvs());
  const calls = [{ at: '2052-03-05T01:00:00.000Z', summary: 'Two more sites' }];
  expect(sourceOf({ brief: {}, calls })).toBe('FROM A MEETING ON 2052-03-04:\nTwo more sites');
});

test('a mail shows no markup that was typed, and only pictures that mail programs load', () => {
  const { html, text } = mail({ headline: '<b>Cold</b>', logoUrl: 'http://quill.example/a.png', theirLogoUrl: 'data:image/png;base64,x' });
  expect(html).toContain('&lt;b&gt;Cold&lt;/b&gt;');
  expect(html).not.toContain('<img');
  expect(text).toBe('<b>Cold</b>');
  const yellow = mail({ accent: '#ffe600', eyebrow: 'New', button: { label: 'Open', url: 'https://quill.example' } }).html;
  expect([/color:(#\w+)[^>]*>New/, /color:(#\w+)[^>]*>Open/].map((ink) => ink.exec(yellow)?.[1])).toEqual(['#111111', '#111111']);
  expect(['#ABCDEF', 'red', '#abc', undefined].map(hex)).toEqual(['#ABCDEF', '#2f5bea', '#2f5bea', '#2f5bea']);
});
