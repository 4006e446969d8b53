import { expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { PackRow, TypeSummary } from '../shared/pack.ts';

const typeOf = (type: string, label: string): TypeSummary => ({
  type,
  label,
  labelSingular: label,
  icon: 'grid',
  description: `All ${label.toLowerCase()}`,
  fields: [],
  links: [],
  designed: false,
});
const contracting: PackRow = {
  id: 'contracting',
  label: 'Contracting',
  icon: 'hardhat',
  tagline: 'Jobs and bids',
  description: '',
  usesBuiltIn: [],
  bundled: [],
  types: [typeOf('project', 'Projects'), typeOf('bid', 'Bids'), typeOf('punch_item', 'Punch items')],
  hasSample: false,
  presets: [],
  arranges: { pages: 0, dashboard: false, columns: 0 },
  plan: { add: ['project', 'punch_item'], extend: [], ready: ['bid'] },
  installed: false,
  inUse: true,
};
const nothing = { add: [], extend: [], ready: [] };
const website = { ...contracting, id: 'website', types: [], plan: nothing, inUse: false, installed: true, feature: 'website' };
const packs = [contracting, { ...contracting, id: 'other', label: 'Others', inUse: false }, website];
const installed = { ok: true, pack: 'contracting', label: 'Contracting', created: [], extended: [], dropped: [], bundledCreated: [] };
serve({ '/api/verticals': { ok: true, packs }, '/api/verticals/words': { ok: false }, '/api/verticals/install': installed });
await import('./second-half.ts');

test('a pack says how much of it is here, and which of its types would be the second of their name', async () => {
  openFrame();
  expose({ _edtDefByType: { projects: { type: 'projects', label: 'Projects' } } } as never);
  const place = document.createElement('div');
  place.id = 'verticalPacks';
  document.body.append(place);
  await on._vpRender();
  expect([...place.querySelectorAll('.two > :last-child')].map(({ textContent }) => textContent?.trim())).toEqual([
    '1 of 3 types on this install',
    'Jobs and bids',
    'On',
  ]);

  await on._vpOpen('contracting');
  const about = [...document.querySelectorAll('dialog .pack-type .muted')].map(({ textContent }) => textContent);
  expect(about).toEqual(['A second type of this name, beside yours', 'on this computer already', 'All punch items']);

  // A page that is on has nothing left to install.
  await on._vpOpen('website');
  const actions = document.querySelectorAll('dialog[data-pack=website] button');
  expect([...actions].map(({ textContent }) => textContent?.trim())).toEqual(['Close', 'Open it']);
});

test('a line of work that was put away stands in the menus again once it is installed again', async () => {
  const [done, items] = [
    vi.fn(async () => []),
    [
      { id: 'custom:project', hidden: true },
      { id: 'custom:bid', hiddenWork: true },
      { id: 'inbox', hidden: true },
    ],
  ];
  const screens = ['_etEnablePackPresets', '_etRenderList', '_vpAuthorFill', '_loadCustomEntityNav', 'applyNav', 'saveNavItems'];
  expose({ _navItems: items, ...Object.fromEntries(screens.map((name) => [name, done])) });
  const shownAgain = (): string[] => items.flatMap(({ id, hidden, hiddenWork }) => (hidden || hiddenWork ? [] : id));
  expect(await on._packInstall(contracting, {})).toMatchObject({ text: 'Back in your menus' });
  expect(shownAgain()).toEqual(['custom:project', 'custom:bid']);
  // One page that was hidden by itself stays so.
  items[0]!.hidden = true;
  expect(await on._packInstall(contracting, {})).toMatchObject({ text: 'Everything was here already.' });
  expect(shownAgain()).toEqual(['custom:bid']);
});
