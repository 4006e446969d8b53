import { expect, test } from 'vitest';
import type { MailThread } from '#mail/mailbox/shared/record-mail.ts';
import type { Activity } from './activity.ts';
import { _noteEvalHeadClean, _noteEvalItemText } from './evaluation.ts';
import { _noteTs, _zvNoteBucket, _zvNoteHeadline, type HistoryRow, type RowKind } from './row.ts';
import { _notesClauseIsSpeech, _notesLooksLikeTranscript } from './speech.ts';
import { _noteToneInfo } from './tone.ts';

const mail = (subject: string): MailThread => ({
  key: 'k',
  subject,
  msgs: [],
  n: 0,
  out: 0,
  in: 0,
  people: 0,
  opened: 0,
  clicked: 0,
  seq: false,
  last: '',
});
const act = (given: Partial<Activity>): Partial<HistoryRow> => ({
  _act: { id: 'a', ...given },
  ...(given.activityType && { activityType: given.activityType }),
});

test.each<[Partial<HistoryRow>, RowKind, string]>([
  [{ _mail: mail(' ') }, 'email', ''],
  [{ _mail: mail('') }, 'email', '(no subject)'],
  [act({ activityType: 'site_visit', subject: ' Warrenton ' }), 'meeting', 'Warrenton'],
  [act({ activityType: 'follow_up' }), 'task', 'Follow-up'],
  [act({ activityType: 'intro_chat' }), 'task', 'Intro chat'],
  [act({}), 'task', 'Activity'],
  [{ kind: 'ai_summary', text: '\n All well \nmore' }, 'ai', 'All well'],
  [{ kind: 'document_extract' }, 'file', '(no text)'],
  [{ noteType: 'intel', system: true, content: 'New plant' }, 'intel', 'New plant'],
  [{ kind: 'stage_change', text: 'Won' }, 'system', 'Won'],
  [{ isTranscript: true, text: '[00:12] Dana Castell: we need three' }, 'meeting', 'we need three'],
  [{ isTranscript: true, text: 'Dana – 0:12 – we need three' }, 'meeting', 'we need three'],
  [{ isTranscript: true, text: 'Jörg Maß   0:03\nWir brauchen drei.' }, 'meeting', 'Wir brauchen drei.'],
  [{ isTranscript: true, text: 'WEBVTT\n\n1\n00:00:03.000 --> 00:00:05.000\n<v Dana>We need three</v>' }, 'meeting', 'We need three'],
  [{ isTranscript: true, text: 'Pricing: three loggers' }, 'meeting', 'Pricing: three loggers'],
  [{ isTranscript: true, text: '[00:12:33]\nDana: hello' }, 'meeting', '[00:12:33]'],
  [
    { noteType: 'call', text: 'x', aiEvaluation: 'Yes. They want three loggers by May. More.' },
    'meeting',
    'Yes. They want three loggers by May.',
  ],
])('%j is of kind %s and headed %s', (row, kind, headline) => {
  expect([_zvNoteBucket({ id: 'n', ...row }), _zvNoteHeadline({ id: 'n', ...row })]).toEqual([kind, headline]);
});

test('the time of a note is its date, else the time in its id', () => {
  expect(_noteTs({ date: 5 as never })).toBe(5);
  expect(_noteTs({ date: '2026-03-04' })).toBe(new Date(2026, 2, 4).getTime());
  expect(_noteTs({ id: 'note-1766000000000', date: 'soon' })).toBe(1766000000000);
  expect(_noteTs({ id: 'note-123456789' })).toBe(0);
});

test.each([
  [{ topic: 'Loggers', detail: 'three', owner: 'Dana' }, 'Loggers: three (Dana)'],
  [{ step: 'Dana signs', who: 'Dana' }, 'Dana signs'],
  [[{ title: 'a' }, '', ['b', 3]], 'a — b — 3'],
  [{ size: 4, more: {}, list: ['x', 'y'] }, '4 — x,y'],
  [{ a: {} }, ''],
  [{ people: [{ name: 'Dana' }, { name: 'Bo' }], more: [{}] }, 'Dana — Bo'],
  [null, ''],
])('the item %j reads %s', (item, text) => expect(_noteEvalItemText(item)).toBe(text));

test.each([
  ['**Highlights**', 'Highlights'],
  ['["Next steps"]', 'Next steps'],
  ['(a) and (b)', '(a) and (b)'],
  ['Price (open)', 'Price (open)'],
])('the label %s is cleaned to %s', (label, clean) => expect(_noteEvalHeadClean(label)).toBe(clean));

test('a tone set by hand outranks the words', () => {
  expect(_noteToneInfo({ id: 'n', text: 'They love it, great call' })).toMatchObject({ label: 'Positive', manual: false });
  expect(_noteToneInfo({ id: 'n', text: 'They are not happy with the delay' })).toMatchObject({ label: 'Negative' });
  expect(_noteToneInfo({ id: 'n', text: 'Boring talk, no complaints otherwise. 👎' })).toMatchObject({ label: 'Negative' });
  expect(_noteToneInfo({ id: 'n', text: 'They love it', toneOverride: 'neutral' })).toMatchObject({ label: 'Neutral', manual: true });
});

const fromTeams = ['Jörg Maß   0:03\n', 'Anna Müller   0:09\n', 'Jörg Maß   0:31\n'].map(
  (head) => `${head}${'Das klären wir bis Freitag. '.repeat(6)}\n\n`,
);
const pastedMail = 'From: Dana Castell <dana@x.example>\nSent: Monday, December 28, 2026 9:42 AM\nTo: Elin Hale\nSubject: Sensors\n\n';
const speakers = 'Dana: we ship on Monday\nTomas Whitlock: then three loggers\n[00:01] Ruth: fine with me\n';
test.each([
  [speakers + 'x'.repeat(320), false],
  [speakers + 'you know, um '.repeat(1) + 'x'.repeat(400), true],
  [speakers.repeat(9).slice(0, 399), false],
  [fromTeams.join(''), true],
  ['Welcome 9:00\nPrices 9:30\nLunch 12:00\n'.repeat(12), false],
  [(pastedMail + 'Can the sensors arrive before the 9th?\n'.repeat(9)).repeat(2), false],
  [`Budget: 40k\nTimeline: March\nDecision Maker: Dana\n${'They want three more loggers.\n'.repeat(20)}`, false],
  ['Termin um 9:00 und um 10:30.\nRückruf um 14:00, um alles zu klären.\n'.repeat(8), false],
  ['Dana: we ship it on Monday\nRuth: fine with me, and the gateway too\n'.repeat(12), true],
])('%#: a transcript is told by speakers, times and filler words', (text, is) => expect(_notesLooksLikeTranscript(text)).toBe(is));

test.each([
  ['I will send, I will send the deck', true],
  ['email the deck to Ana and email the deck to Bo', false],
  ['we need to do it', true],
  ['send the report to', true],
  ['send the report to the board.', false],
])('“%s” is talk: %s', (clause, is) => expect(_notesClauseIsSpeech(clause)).toBe(is));
