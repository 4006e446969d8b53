import { expect, test } from 'vitest';
import { _transcriptForModel } from './transcript-readers.ts';

const teams = `Second hall
Dana Castell   0:03
Good morning.
Bob Vance - 0:07
3 minutes 24 seconds
Morning. We open in May.

Dana Castell   1:02:10
Then eight sensors will do.`;

const dash = `Second hall

Jean-Luc O. Vance - 0:03 - Good morning, I wrote " - 0:07 - " here.

Dana Castell - 0:07 - Morning.
We open in May.

Jean-Luc O. Vance - 1:02:10 - Good.`;

const cues = `WEBVTT

1
0:0:3.0 --> 0:0:5.120
Dana Castell
Good morning.

2
0:0:5.2 --> 0:0:6.1
Dana Castell
How is the hall?

01:02:10.000 --> 01:02:12.000
<v Bob Vance>We open in May.</v>

01:02:13,000 --> 01:02:14,000
Yeah.`;

test.each([
  [
    'a name with its clock over the words',
    teams,
    [
      'Second hall',
      'Dana Castell (0:03): Good morning.',
      'Bob Vance (0:07): Morning. We open in May.',
      'Dana Castell (1:02:10): Then eight sensors will do.',
    ],
  ],
  [
    'dashes',
    dash,
    [
      'Second hall',
      'Jean-Luc O. Vance (0:03): Good morning, I wrote " - 0:07 - " here.',
      'Dana Castell (0:07): Morning. We open in May.',
      'Jean-Luc O. Vance (1:02:10): Good.',
    ],
  ],
  [
    'a file of cues',
    cues,
    ['Dana Castell (0:03): Good morning. How is the hall?', 'Bob Vance (1:02:10): We open in May.', 'Speaker (1:02:13): Yeah.'],
  ],
])('a transcript by %s is read as one line a turn', (_, text, lines) => {
  const reading = _transcriptForModel(text);
  expect(reading.text.split('\n')).toEqual(lines);
  expect([reading.changed, reading.turns]).toEqual([true, 3]);
});

const teamsTurn = (name: string, at: string, ...said: string[]): string => [`${name}   ${at}`, ...said].join('\n');

test('names of any script are names, and nothing that was said is lost', () => {
  const spoken = [
    teamsTurn('山田太郎', '0:03', 'How long does it take'),
    teamsTurn('Speaker 2', '0:07', 'Speaker 2 7 seconds', 'It takes 20 minutes'),
    teamsTurn('山田太郎', '0:12', '20 minutes'),
  ].join('\n\n');
  expect(_transcriptForModel(spoken).text.split('\n')).toEqual([
    '山田太郎 (0:03): How long does it take',
    'Speaker 2 (0:07): It takes 20 minutes',
    '山田太郎 (0:12): 20 minutes',
  ]);
  const others = [
    teamsTurn('de Vries, Jan', '0:03', 'Hi.'),
    teamsTurn('+44 20 7946 0000', '0:05', 'Hi.'),
    teamsTurn('Dana', '0:09', 'Hi.'),
  ];
  expect(_transcriptForModel(others.join('\n\n')).speakers).toEqual(['de Vries, Jan', '+44 20 7946 0000', 'Dana']);
  const dashed = ['अनिल - 0:01 - Hello.', 'Dana - 0:02 - Hello.', 'अनिल - 0:05 - Bye.'].join('\n\n');
  expect(_transcriptForModel(dashed).speakers).toEqual(['अनिल', 'Dana']);
  const wrapped = ['Ann', 'Bob', 'Ann'].map((name, at) => `0:0${at}.000 --> 0:0${at}.900\n<v ${name}>Good\nmorning.</v>`);
  expect(_transcriptForModel(wrapped.join('\n\n')).text).toBe(
    'Ann (0:00): Good morning.\nBob (0:01): Good morning.\nAnn (0:02): Good morning.',
  );
});

test('a cue may name its speaker before the words, and remarks and looks are not said', () => {
  const said = ['Ann Lee: <i>Good</i> morning.', 'Bob Vance: Our budget: 40k.', 'Ann Lee: Thank you.'];
  const file = said.map((words, at) => `NOTE Confidence: 0.8${at}\n\n0:0${at}.000 --> 0:0${at}.900\n${words}`).join('\n\n');
  expect(_transcriptForModel(`WEBVTT\n\n${file}`).text).toBe(
    'Ann Lee (0:00): Good morning.\nBob Vance (0:01): Our budget: 40k.\nAnn Lee (0:02): Thank you.',
  );
});

test.each([
  ['', 'nothing'],
  ['We met at 9:30 - and spoke.\nThen lunch - 12:00 - and more.', 'prose'],
  ['Welcome 9:00\nCoffee\nPrices 9:30\nDana speaks\nLunch 12:00\nIn the hall', 'a programme'],
  [dash.slice(0, dash.lastIndexOf('Jean')), 'two turns'],
  ['- call Bob\n- send the price\n- 10:00 - visit', 'a list'],
])('%j stays as it is: %s', (text) => {
  expect(_transcriptForModel(text)).toEqual({ text, changed: false, speakers: [], turns: 0 });
});

test('subtitles have no speakers, and keep every word', () => {
  const subtitles = ['So the board wants\na quote by May', 'and we would like\nthree sensors more', 'for the second hall', 'Thank you all'];
  const file = (cues: string[]): string => cues.map((said, at) => `0:0${at}.000 --> 0:0${at}.900\n${said}`).join('\n\n');
  expect(_transcriptForModel(file(subtitles))).toMatchObject({ turns: 0, speakers: [] });
  const spoken = ['Ann Lee\nIs it May?', 'Yes', 'Ann Lee\nThen we are on.'];
  expect(_transcriptForModel(file(spoken)).text).toBe('Ann Lee (0:00): Is it May?\nSpeaker (0:01): Yes\nAnn Lee (0:02): Then we are on.');
});

const [opening, answer] = ['Thanks for joining.', 'Glad to be here.'];
test.each([
  [
    'copied from the window of the call',
    [
      'Dana Castell\n0 Minuten 3 Sekunden0:03\nDana Castell 0 Minuten 3 Sekunden',
      'bob (Guest)\n0 Minuten 7 Sekunden\n0:07',
      'Dana Castell 9 Sekunden\n0:09',
    ],
    ['Dana Castell', 'bob (Guest)'],
  ],
  [
    'with guests who typed their names',
    ['Dana Castell   0:03', 'bob (Guest)   0:07', 'Dana Castell   0:09'],
    ['Dana Castell', 'bob (Guest)'],
  ],
])('a transcript %s names its speakers', (_, heads, speakers) => {
  const reading = _transcriptForModel(heads.map((head, at) => `${head}\n${at % 2 ? answer : opening}`).join('\n'));
  expect([reading.speakers, reading.turns]).toEqual([speakers, 3]);
  expect(reading.text).toContain(`: ${opening}\n`);
});

test('cues that all begin with a speaker name each, however short the name', () => {
  const spoken = ['Dana: Good morning.', 'Bob’s iPhone: Hi. One question: when?', 'Dana: In May.'];
  const raw = spoken.map((line, at) => `${at + 1}\n00:00:0${at}.000 --> 00:00:0${at}.900\n${line}`).join('\n\n');
  expect(_transcriptForModel(raw).text.split('\n')).toEqual([
    'Dana (0:00): Good morning.',
    'Bob’s iPhone (0:01): Hi. One question: when?',
    'Dana (0:02): In May.',
  ]);
});
