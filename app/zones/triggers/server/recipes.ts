/** Ready-made automations that start from a zone. */
import type { App } from '#core/server/app.ts';
import { type Recipe, task, whole, WHO } from '#day/walkthroughs/server/door.ts';

/** The tables whose rows mean that an install has zones. */
export const TABLES = ['prospect_room', 'work_zone'] as const;
export const hasZones = ({ store }: App): boolean => TABLES.some((table) => store.count(table) > 0);

const shared = { group: 'zones', gate: 'zones', ask: false } as const;

export const RECIPES: readonly Recipe[] = [
  {
    ...shared,
    id: 'zone_first_view',
    title: 'Know when they open their zone',
    does: 'Somebody opens a zone for the first time: you are told, and get a task',
    blanks: [WHO],
    match: { type: 'zone.view', action: 'task' },
    build: (blanks) => ({
      trigger: { type: 'zone.view' },
      actions: [{ type: 'notify', text: '{name} opened their zone' }, task('Ask {name} what they think of their zone', blanks)],
    }),
  },
  {
    ...shared,
    id: 'zone_reader',
    title: 'Call those who read for long',
    does: 'Somebody spends a while on their zone: you get a task',
    blanks: [{ k: 'minutes', label: 'After how many minutes', kind: 'number', def: 5 }, WHO],
    match: { type: 'zone.dwell', action: 'task' },
    build: (blanks) => ({
      trigger: { type: 'zone.dwell', minutes: whole(blanks, 'minutes', { min: 1, max: 600, def: 5 }) },
      actions: [task('Call {name}: they are reading their zone', blanks)],
    }),
  },
  {
    ...shared,
    id: 'zone_question',
    title: 'Answer questions from zones',
    does: 'A question is asked in a zone: you get a task',
    blanks: [WHO],
    match: { type: 'zone.question', action: 'task' },
    build: (blanks) => ({ trigger: { type: 'zone.question' }, actions: [task('Answer the question of {name}', blanks)] }),
  },
  {
    ...shared,
    id: 'zone_pricing',
    title: 'Price what is asked for in a zone',
    does: 'Somebody asks for pricing: you are told at once, and get a task',
    blanks: [WHO],
    match: { type: 'zone.quote', action: 'task' },
    build: (blanks) => ({
      trigger: { type: 'zone.quote' },
      actions: [{ type: 'notify', text: '{name} asks for pricing' }, task('Send {name} the pricing they asked for', blanks)],
    }),
  },
  {
    ...shared,
    id: 'zone_form',
    title: 'Read the forms that zones send',
    does: 'Somebody sends a form from a zone: you get a task',
    blanks: [WHO],
    match: { type: 'zone.form', action: 'task' },
    build: (blanks) => ({ trigger: { type: 'zone.form' }, actions: [task('Read the form from {name}', blanks)] }),
  },
  {
    ...shared,
    id: 'zone_expiring',
    title: 'Renew zones before they end',
    does: 'A zone is about to expire: you get a task',
    blanks: [{ k: 'days', label: 'How many days ahead', kind: 'number', def: 7 }, WHO],
    match: { type: 'zone.expiring', action: 'task' },
    build: (blanks) => ({
      trigger: { type: 'zone.expiring', days: whole(blanks, 'days', { min: 1, max: 60, def: 7 }) },
      actions: [task('Renew or end the zone of {name}', blanks)],
    }),
  },
];
