import { expose, on } from '#core/page/handlers.ts';
import { showPanel } from '#core/page/panels.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';

const column = (key: string, order: number, more: object = {}): object => ({ key, label: key, visible: true, width: 140, order, ...more });

/** Companies as the server sends them, and their columns. */
export const companies: unknown[][] = [
  ['c1', 'Marsvik Seafood', 'Astoria', 38_000_000, '2026-08-14'],
  ['c2', 'Corvane Cold Logistics', 'Savannah', 1_680_000, '2026-08-15T09:00:00'],
  ['c3', 'Halden Pharma', 'Trenton', 46_256_000, null],
  ['c4', 'Ostrander Meats', '', 18_336_000, '2026-08-14T23:30:00'],
];
export const companyColumns: object[] = [
  column('companyName', 0),
  column('companyCity', 1),
  column('companyRevenue', 2),
  column('seenAt', 3),
  column('companyZip', 4, { visible: false }),
];

/** What the lists call of other features. */
const others = {
  _ccRegCache: {},
  _ccRegistryLoad: () => {},
  _hintOnce: () => {},
  _INTRO_COPY: {},
  _navItems: [],
  _navReservedLabels: () => new Set(),
  _pruneRecentlyViewed: () => {},
  _zvHandOff: () => false,
  _zvRouteOpen: async () => false,
  _zvUiMode: () => 'work',
  applyNav: () => {},
  goPanel: showPanel,
  saveNavItems: () => {},
};

/** The app's frame with a server behind it that knows a few companies. */
export async function openLists(answers: Record<string, unknown> = {}): Promise<Served> {
  const served = serve({
    '/api/entity-columns': {
      ok: true,
      columns: companyColumns,
      availableFields: ['companyName', 'companyCity', 'companyRevenue', 'seenAt', 'companyZip'],
      readonlyFields: [],
    },
    '/api/grid/rows': () => ({ ok: true, fields: ['companyName', 'companyCity', 'companyRevenue', 'seenAt'], rows: companies }),
    '/api/grid/quick-filters': { ok: true, chips: [], total: 4, defaultMine: false },
    '/api/entity-types': { ok: true, types: {} },
    '/api/saved-views': { ok: true, views: [] },
    '/api/config': {},
    ...answers,
  });
  localStorage.clear();
  openFrame();
  expose(others);
  await import('./second-half.ts');
  await on.goPanel('companies');
  return served;
}

/** What stands in a column of the drawn rows. */
export function cells(column: number): string[] {
  return [...document.querySelectorAll(`.body-row > :nth-child(${column + 2})`)].map((cell) => cell.textContent.trim());
}

export function find<Kind extends HTMLElement>(selector: string): Kind {
  const found = document.querySelector<Kind>(selector);
  if (!found) throw new Error(`nothing is ${selector}`);
  return found;
}
