import type { SummaryCard } from '../../shared/summary-page.ts';
import { newCard } from './state.ts';

interface Template {
  id: string;
  label: string;
  about: string;
  build(): { title: string; cards: SummaryCard[] };
}

/** The words by which the app tells that a deal is over. */
const openDeals = ['closed', 'won', 'lost', 'dead', 'cancel', 'disqualif'].map((value) => ({ field: 'stage', op: 'ncontains', value }));

function latest(title: string, type: string, fields: string[], w = 12): SummaryCard {
  return newCard('query', {
    title,
    w,
    query: { type, filters: [], match: 'all', sort: { field: 'createdAt', dir: 'desc' }, limit: 25, fields },
  });
}
const count = (title: string, type: string, w = 4): SummaryCard =>
  newCard('metric', { title, w, query: { type, filters: [], match: 'all' } });

export const _SP_TEMPLATES: readonly Template[] = [
  {
    id: 'pipeline',
    label: 'Pipeline',
    about: 'Open deals, what they are worth, and the largest of them',
    build() {
      const query = { type: 'opportunity', filters: openDeals, match: 'all' as const };
      const fields = ['name', 'stage', 'amount', 'closeDate'];
      return {
        title: 'Pipeline',
        cards: [
          newCard('metric', { title: 'Open deals', query }),
          newCard('metric', { title: 'Open pipeline', query, metric: { agg: 'sum', field: 'amount', format: 'auto' } }),
          newCard('metric', { title: 'Average deal', query, metric: { agg: 'avg', field: 'amount', format: 'auto' } }),
          newCard('query', { title: 'Largest open deals', query: { ...query, fields, sort: { field: 'amount', dir: 'desc' }, limit: 25 } }),
        ],
      };
    },
  },
  {
    id: 'accounts',
    label: 'Accounts and people',
    about: 'How many there are, and who came last',
    build: () => ({
      title: 'Accounts and people',
      cards: [
        count('Companies', 'company', 6),
        count('Contacts', 'contact', 6),
        latest('Newest companies', 'company', ['companyName', 'companyState', 'createdAt'], 6),
        latest('Newest contacts', 'contact', ['firstName', 'lastName', 'jobTitle', 'email'], 6),
      ],
    }),
  },
  {
    id: 'leads',
    label: 'Leads',
    about: 'New leads, with a summary written by AI',
    build: () => ({
      title: 'Leads',
      cards: [
        count('Leads', 'lead'),
        newCard('ai', {
          title: 'What the new leads want',
          w: 8,
          h: 2,
          query: { type: 'lead', filters: [], match: 'all', sort: { field: 'createdAt', dir: 'desc' }, limit: 30 },
          ai: { source: 'custom', prompt: 'In three sentences: what do these leads have in common, and who should be answered first?' },
        }),
        latest('Newest leads', 'lead', ['name', 'company', 'email', 'status', 'createdAt']),
      ],
    }),
  },
];
