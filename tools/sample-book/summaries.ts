import type { SummaryPage } from '#insight/dashboards/shared/summary-page.ts';
import type { Entry } from './book.ts';

const open = { type: 'opportunity', filters: [{ field: 'stage', op: 'ncontains', value: 'closed' }], match: 'all' as const };

const page: SummaryPage = {
  id: 'Summary-1',
  title: 'Monday review',
  cards: [
    { id: 'card-open', kind: 'metric', title: 'Open deals', w: 4, h: 2, query: open, metric: { agg: 'count' } },
    { id: 'card-worth', kind: 'metric', title: 'Open pipeline', w: 4, h: 2, query: open, metric: { agg: 'sum', field: 'amount' } },
    {
      id: 'card-words',
      kind: 'ai',
      title: 'What needs attention',
      w: 4,
      h: 2,
      query: open,
      ai: { source: 'custom', prompt: 'Two sentences on the deals that stand still.' },
    },
    {
      id: 'card-deals',
      kind: 'query',
      title: 'Largest open deals',
      w: 12,
      h: 4,
      query: { ...open, sort: { field: 'amount', dir: 'desc' }, fields: ['name', 'stage', 'amount', 'closeDate'] },
    },
  ],
};

/** A page that the user composed over the open deals. */
export const summaryPage: Entry = { table: 'summary_page', record: page };
