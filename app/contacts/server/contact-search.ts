import { setImmediate as turn } from 'node:timers/promises';
import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import type { Lite, Store } from '#core/server/store.ts';
import { _cmdkRank } from '#nav/shared/rank.ts';
import { contactSearch, type ContactSearch } from '../shared/contact-search.ts';

const fields = ['firstName', 'lastName', 'email', 'company', 'personState', 'partnerId'] as const;
type Row = Lite<(typeof fields)[number]>;

/** How long the search goes on before others get their turn. */
const sliceMs = 8;
const usualSize = 50;

function nameOf({ firstName, lastName, email }: Row): string {
  return `${firstName ?? ''} ${lastName ?? ''}`.trim().toLowerCase() || String(email ?? '').toLowerCase();
}

interface Match {
  id: string;
  name: string;
  rank: number;
}

async function matches(store: Store, { q = '', state, includePartner }: ContactSearch): Promise<Match[]> {
  const wanted = q.trim().toLowerCase();
  const found: Match[] = [];
  await store.findLiteWarm('contact', fields);
  let since = performance.now();
  for (const row of store.findLite('contact', fields)) {
    if (performance.now() - since > sliceMs) {
      await turn();
      since = performance.now();
    }
    if ((row.partnerId && !includePartner) || (state && row.personState !== state)) continue;
    const name = nameOf(row);
    if (!wanted || name.includes(wanted) || `${row.email ?? ''}\n${row.company ?? ''}`.toLowerCase().includes(wanted))
      found.push({ id: row.id, name, rank: Math.max(1, _cmdkRank(name, '', wanted)) });
  }
  return found;
}

export const answerContactSearch: Answered = answer(
  contactSearch,
  {
    q: z.string().optional(),
    page: z.coerce.number().int().min(1).optional(),
    pageSize: z.coerce.number().int().min(1).optional(),
    state: z.string().optional(),
    sort: z.string().optional(),
    includePartner: z.coerce.number().optional(),
  },
  async (sent, { store }) => {
    const { page = 1, pageSize = usualSize } = sent;
    const found = (await matches(store, sent)).sort((a, b) => b.rank - a.rank || (a.name < b.name ? -1 : Number(a.name > b.name)));
    const ids = found.slice((page - 1) * pageSize, page * pageSize).map(({ id }) => id);
    const records = new Map(store.findLeanIds('contact', ids).map((contact) => [contact.id, { ...contact, contactId: contact.id }]));
    return { contacts: ids.flatMap((id) => records.get(id) ?? []) };
  },
);
