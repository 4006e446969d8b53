import { expect, test } from 'vitest';
import { askWhichOpen, dayCommand, taskCommand } from './commands.ts';

test.each([
  ['done 2', 4, { action: 'done', rows: [1] }],
  ['2 done', 4, { action: 'done', rows: [1] }],
  ['tomorrow 1, 3', 4, { action: 'tomorrow', rows: [0, 2] }],
  ['next week #4', 4, { action: 'nextweek', rows: [3] }],
  ['monday 2', 4, { action: 'nextweek', rows: [1] }],
  ['done all', 3, { action: 'done', rows: [0, 1, 2] }],
  ['done tomorrow', 1, { action: 'tomorrow', rows: [0] }],
  ['open 2', 4, { action: 'open', row: 1 }],
  ['open all', 4, { ask: askWhichOpen }],
  ['done 9', 4, { ask: 'Which one? Type the number too, like "done 2", or "done all".' }],
  ['done 9', 1, { action: 'done', rows: [0] }],
  ['who is Dana?', 4, undefined],
  ['done', 0, undefined],
  ['call Anna tomorrow at 3', 4, undefined],
  ['tomorrow 15:30', 30, undefined],
  ['open deals', 4, undefined],
  ['tasks tomorrow', 1, undefined],
  ['show tomorrow', 1, undefined],
  ['open tasks', 4, undefined],
  ['move all tasks to tomorrow', 2, { action: 'tomorrow', rows: [0, 1] }],
  ['done 1-3', 4, { action: 'done', rows: [0, 1, 2] }],
  ['please move 2 and 3 to next week', 4, { action: 'nextweek', rows: [1, 2] }],
])('“%s” among %d tasks', (text, count, command) => expect(taskCommand(text, count)).toEqual(command));

test.each([
  ['show my day', 3, 'day'],
  ['2', 3, { row: 1 }],
  ['open', 1, { row: 0 }],
  ['open', 2, { ask: askWhichOpen }],
  ['what then?', 3, undefined],
  ['show Dana', 3, undefined],
])('“%s” among %d entries of a day', (text, count, command) => expect(dayCommand(text, count)).toEqual(command));
