/** Ready-made automations for those who sell homes. */
import { type Recipe, task, WHO } from '#day/walkthroughs/server/door.ts';

const shared = { gate: 're', ask: false, blanks: [WHO] } as const;
const home = { zoneKind: 'home' } as const;

export const homeRecipes: readonly Recipe[] = [
  {
    ...shared,
    id: 'home_starred',
    group: 'zones',
    title: 'Offer a showing for a starred home',
    does: 'A buyer stars a home on their zone: you get a task',
    match: { type: 'zone.favorite', ...home, action: 'task' },
    build: (blanks) => ({ trigger: { type: 'zone.favorite', ...home }, actions: [task('Offer {name} a showing', blanks)] }),
  },
  {
    ...shared,
    id: 'home_wanted',
    group: 'zones',
    title: 'Plan the showings a buyer asks for',
    does: 'A buyer sends their want-to-see list: you are told at once, and get a task',
    match: { type: 'zone.request', ...home, action: 'task' },
    build: (blanks) => ({
      trigger: { type: 'zone.request', ...home },
      actions: [{ type: 'notify', text: '{name} wants to see homes' }, task('Plan showings for {name}', blanks)],
    }),
  },
  {
    ...shared,
    id: 'new_listing',
    group: 'records',
    title: 'Launch every new listing',
    does: 'A home comes on the market: a task for its photos, page and open house',
    match: { type: 'record.created', entity: 'on_market', action: 'task' },
    build: (blanks) => ({
      trigger: { type: 'record.created', entity: 'on_market' },
      actions: [task('Launch {name}: photos, page, open house', blanks)],
    }),
  },
];
