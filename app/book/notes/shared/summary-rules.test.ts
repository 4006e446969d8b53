import { expect, test } from 'vitest';
import { _isMeetingNote, _ntPrefix, _zvShapeSummary } from './summary-rules.ts';

test('a summary has four status lines above three next steps at most, and none twice in any script', () => {
  const answer = ['→ Call the CFO', '- call the CFO.', 'Summary:', '• Цена', '* 価格', '---', '→ b', '- c', '→ d', '- e', '- f', '→ g'];
  expect(_zvShapeSummary(answer.join('\r\n')).split('\n')).toEqual([
    'Summary:',
    '- Цена',
    '- 価格',
    '- c',
    '- e',
    '→ Call the CFO',
    '→ b',
    '→ d',
  ]);
});

test('a summary shows no marks of Markdown, and no headings over nothing', () => {
  const answer = [
    'Here is the summary:',
    '```markdown',
    '**Where it stands**',
    '* **Budget:** approved',
    '**Legal** reads the contract',
    '',
    '## Next steps',
    '→ **Call** Dana',
    '- → Send it',
    '-> Ask Ole',
    '```',
  ];
  expect(_zvShapeSummary(answer.join('\n'))).toBe('Legal reads the contract\n- Budget: approved\n→ Call Dana\n→ Send it\n→ Ask Ole');
});

test('a note’s kind stands before its text', () => {
  const notes = [{ noteType: 'site_walk', subject: 'Pricing' }, { activityType: 'site_walk' }, { noteType: 'info' }];
  expect(notes.map(_ntPrefix)).toEqual(['[Site Walk: Pricing] ', '[Site Walk] ', '']);
});

test.each([
  ['Dana - 0:00 - Hello. Ole – 1:15:02 – Hello.', true],
  ['Dana - 0:00 - Hello.', false],
  ['Spoke with Dana.', true],
  ['Wanted a call with Dana; left a voicemail.', false],
])('%s is a meeting: %s', (text, isMeeting) => {
  expect(_isMeetingNote({ text })).toBe(isMeeting);
});
