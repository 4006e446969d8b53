import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { isTableName } from '#core/shared/records.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';

/** Where a typed command, an answer of the AI or a guided step leads. */
export interface Destination {
  /** `accounts`, `companies`, `contacts`, `opportunities`, `config`, `custom:<type>` or any other page. */
  page?: string;
  /** Column filters for the page's grid, by column. */
  filters?: Record<string, unknown>;
  /** The record to open on the page of a type. */
  recordId?: string;
  /** The tab of the settings, and its sub-tab. */
  tab?: string;
  sub?: string;
  /** The name of a card there. */
  card?: string;
}

interface Grid {
  page: string;
  type: string;
  /** Hands the filters over before the grid is shown. */
  take(filters: object): void;
}
const companyGrid: Grid = { page: 'companies', type: 'company', take: (filters) => Reflect.set(window, '_companyColFilters', filters) };
const grids: Record<string, Grid> = {
  accounts: companyGrid,
  companies: companyGrid,
  contacts: {
    page: 'allcontacts',
    type: 'contact',
    take: (filters) => Reflect.set(window, '_pendingNavFilters', { page: 'contact', filters }),
  },
  opportunities: { page: 'opportunities', type: 'opportunity', take: (filters) => Reflect.set(window, '_oppColFilters', filters) },
};

function toGrid({ page, type, take }: Grid, filters: Record<string, unknown>): void {
  const filtered = Object.keys(filters).length > 0;
  if (filtered) take({ ...filters });
  void on.switchPanel(page);
  if (filtered) setTimeout(() => on._updateClearFiltersBtn(type), 800);
}

async function openRecord(type: string, id: string): Promise<void> {
  if (!isTableName(type)) return;
  const answer = await ask(oneRecord, { type, id });
  if (answer.ok) on._customEntityOpenDetail(answer.record);
}

function toSettings({ tab, sub, card }: Destination): void {
  void on.goPanel('config');
  if (!tab) return;
  setTimeout(async () => {
    await (sub ? on._cfgSub(tab, sub) : on.switchConfigTab(tab));
    if (card) document.querySelector(`[data-cfg-card=${JSON.stringify(card)}]`)?.scrollIntoView({ block: 'start' });
  }, 80);
}

export function _handleCmdNavigation(to: Destination): void {
  const { page = '', filters = {}, recordId } = to;
  const grid = Object.hasOwn(grids, page) ? grids[page] : undefined;
  if (grid) return toGrid(grid, filters);
  if (page === 'config') return toSettings(to);
  if (page) void on.goPanel(page);
  if (page.startsWith('custom:') && recordId) setTimeout(() => void openRecord(page.slice(7), recordId), 500);
}
