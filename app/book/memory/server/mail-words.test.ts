import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { newWordsOf, withoutToldHistory } from './mail-words.ts';

const question = 'Hi Ann,\n\nWhen do you need the forty cold rooms, and at which of your two sites?\n\nBest regards\nBo Kay';
const quoted = (text: string): string => text.replace(/^/gm, '> ');

test.each([
  [
    'quoted by marks',
    'by its own words',
    `By 12 May, in Salem.\n\nAnn\n\nOn Mon, 2 Mar 2026 at 10:02, Bo Kay <bo@harlow.example> wrote:\n${quoted(question)}`,
  ],
  [
    'below headers',
    'by its own words',
    `By 12 May, in Salem.\n\nFrom: Bo Kay <bo@harlow.example>\nSent: Monday, March 2, 2026 10:02 AM\nTo: Ann Lee <ann@tern.example>\nSubject: Cold rooms\n\n${question}`,
  ],
  [
    'with answers among the lines',
    'whole',
    `See below.\n\nFrom: Bo Kay <bo@harlow.example>\nSent: Monday, March 2, 2026 10:02 AM\nTo: Ann Lee <ann@tern.example>\nSubject: Cold rooms\n\n${question.replace('sites?', 'sites?\nBy 12 May, in Salem.')}`,
  ],
  [
    'of a mail that is not on file',
    'whole',
    `By 12 May, in Salem.\n\nOn Mon, 2 Mar 2026 at 10:02, Cem <cem@x.example> wrote:\n> What about doors?`,
  ],
])('a reply with history %s is remembered %s', (_, kept, text) => {
  const words = withoutToldHistory(text, () => [question]);
  expect(words === text ? 'whole' : 'by its own words').toBe(kept);
  expect(words).toContain('By 12 May, in Salem.');
});

test('a long letter is remembered to its end, and a reply without the mails on file that it answers', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const wishes = Array.from({ length: 120 }, (_, at) => `Room ${at} is to hold minus twenty degrees.`).join('\n');
  const letter = `${wishes}\nAll doors are to be blue.`;
  expect(newWordsOf(app, { id: 'm1', body: letter.slice(0, 4000), plainAll: letter })).toContain('blue');
  await app.store.put('email_send', { id: 's1', messageId: '<a@x>', bodyText: question });
  const reply = {
    id: 'm2',
    inReplyTo: '<a@x>',
    body: `Blue.\n\nOn Mon, 2 Mar 2026, Bo Kay <bo@harlow.example> wrote:\n${quoted(question)}`,
  };
  expect(newWordsOf(app, reply)).toBe('Blue.');
  await app.store.patch('email_send', 's1', { deletedAt: '2026-03-03' });
  expect(newWordsOf(app, reply)).toContain('forty cold rooms');
});
