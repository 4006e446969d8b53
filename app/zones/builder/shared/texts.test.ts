import { expect, test } from 'vitest';
import { tabLabels } from '#zones/hub/shared/tabs.ts';
import { _mdHtmlApp, tabNamed } from '#zones/reader-page/shared/markdown.ts';
import { _rbFmtIndentText, jumpTo, marked, type Mark, type Typed } from './formatting.ts';
import { isTranscript } from './transcript.ts';

/** Writes the selection as `<` and `>`. */
const shown = ({ value, start, end }: Typed): string => `${value.slice(0, start)}<${value.slice(start, end)}>${value.slice(end)}`;
function typed(text: string): Typed {
  const start = text.indexOf('<');
  return { value: text.replace(/[<>]/g, ''), start, end: text.indexOf('>') - 1 };
}

test.each<[Mark, string, string]>([
  ['bold', 'a <b> c', 'a **<b>** c'],
  ['italic', '<>', '*<italic text>*'],
  // A double click may select the blank after a word, too.
  ['italic', 'one <two >three', 'one *<two>* three'],
  ['bold', 'a **<b>** c', 'a <b> c'],
  ['bold', 'a <**b**> c', 'a <b> c'],
  ['italic', '**<a>**', '***<a>***'],
  ['italic', '***<a>***', '**<a>**'],
  ['bold', '<- one\n\n2. **two**\nthree>', '- <**one**\n\n2. **two**\n**three**>'],
  ['bold', '- <**one**\n**two**>', '- <one\ntwo>'],
  ['bold', '<**one** and **two**>', '**<one and two>**'],
  ['italic', '<3 * 4, *net* and **sure**>', '*<3 * 4, net and **sure**>*'],
  ['link', 'see <this>', 'see [this](<https://>)'],
  ['hr', 'one<>two', 'one\n---\n<>two'],
  ['h', 'x\n- on<e>\ny', 'x\n<## one>\ny'],
  ['ol', '5. o<ne\ntw>o', '<1. one\n2. two>'],
  ['ol', '<one\n\ntwo>', '<1. one\n\n2. two>'],
  ['ul', '<24. März>', '<- 24. März>'],
  ['quote', '## <a>', '<> a>'],
  ['h', '<>\nx', '<## >\nx'],
])('%s on %j', (mark, before, after) => {
  expect(shown(marked(typed(before), mark))).toBe(after);
});

test('the touched lines move together, and the selection with them', () => {
  expect(shown(_rbFmtIndentText('ab\ncd\nef', 1, 4, 1))).toBe('  a<b\n  c>d\nef');
  expect(shown(_rbFmtIndentText('   ab\n\tcd\nef', 1, 8, -1))).toBe('< ab\nc>d\nef');
  expect(_rbFmtIndentText('ab', 1, 1, -1)).toEqual({ value: 'ab', start: 1, end: 1 });
});

test('a jump finds its tab, also one with quotes or brackets in its name', () => {
  const tabs = ['What’s in it', "What's next", '[Draft] Price (new) list', 'Links & video'].map((label) => ({ label }));
  for (const tab of tabs) {
    const [, target] = /data-zjump="([^"]*)"/.exec(_mdHtmlApp(jumpTo(tab.label))) ?? [];
    expect(tabNamed(tabs, target?.replace('&amp;', '&') ?? '')).toBe(tab);
  }
  const typed = ["What's in it", 'links', 'VIDEO', 'Terms'].map((name) => tabNamed(tabs, name));
  expect(typed).toEqual([tabs[0], tabs[3], tabs[3], undefined]);
  expect(_mdHtmlApp(jumpTo('[Draft] Price (new) list'))).toMatch(
    /data-zjump="\[Draft\] Price \(new"[^>]*>\(Draft\) Price \(new\) list<\/a><\/p>/,
  );
});

test('what was said word for word is told from notes', () => {
  expect(['00:01 --> 00:04 Hi', 'Elin - 0:12 Hi', 'Call Transcript: Hi'].every(isTranscript)).toBe(true);
  const fromTeams = ['0:03', '0:09', '0:31'].map(
    (at, turn) => `${turn % 2 ? 'Anna Berg' : 'Jörg Maß'}   ${at}\n${'We settle that by Friday. '.repeat(6)}\n\n`,
  );
  expect(isTranscript(fromTeams.join(''))).toBe(true);
  expect(isTranscript(`Pricing: as offered\nTiming: by June\nNext: a pilot\n${'They like what they saw. '.repeat(20)}`)).toBe(false);
  expect(isTranscript('Price agreed.\nElin sends the transcript: later')).toBe(false);
});

test('a jump can lead to each tab once, and always to the questions', () => {
  const blocks = [
    { kind: 'section', title: 'Why us' },
    { kind: 'links' },
    { kind: 'docs', title: 'Terms' },
    { kind: 'pricing', title: 'why US ' },
    { kind: 'tasks', title: 'Plan' },
    { kind: 'qa', title: 'Your questions' },
    { kind: 'form', hidden: true },
    { kind: 'calllog', tab: 'Calls' },
  ];
  expect(tabLabels(blocks)).toEqual(['Why us', 'Links & video', 'Your questions', 'Calls', 'Q&A']);
});
