/** Ready-made automations for what happens at an event. */
import { type Recipe, task, textOf, WHO } from '#day/walkthroughs/server/door.ts';

const shared = { group: 'events', gate: 'events' } as const;

export const eventRecipes: readonly Recipe[] = [
  {
    ...shared,
    id: 'event_came',
    title: 'Follow up with those who came',
    does: 'Somebody is marked as attended: they are marked hot, and you get a task',
    blanks: [WHO],
    ask: false,
    match: { type: 'event.attended', action: 'task' },
    build: (blanks) => ({
      trigger: { type: 'event.attended' },
      actions: [{ type: 'flag_hot' }, task('Talk to {name} about the event', blanks)],
    }),
  },
  {
    ...shared,
    id: 'event_missed',
    title: 'Write to those who didn’t come',
    does: 'Somebody is marked as a no-show: they go into a sequence of your choice',
    blanks: [{ k: 'sequenceId', label: 'Which sequence', kind: 'sequence', def: '' }],
    ask: true,
    match: { type: 'event.noshow', action: 'enroll_sequence' },
    build: (blanks) => ({
      trigger: { type: 'event.noshow' },
      actions: [{ type: 'enroll_sequence', sequenceId: textOf(blanks, 'sequenceId') }],
    }),
  },
];
