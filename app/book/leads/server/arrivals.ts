import { service, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { LeadNews } from '../shared/news.ts';

const mostKept = 200;

/** Of the leads that nobody entered, here or on a colleague’s install, and of others who came forward, the latest last. Windows ask for what is new since they opened, so none is kept longer than the server runs. */
export const arrivals: Service<LeadNews[]> = service('lead arrivals');

function newsOf({ id, createdAt, name, email, source, company }: AnyRecord): LeadNews {
  const [who, about] = [String(name || email || 'someone'), { at: String(createdAt), entityType: 'lead' as const, entityId: id }];
  if (source === 'event') return { kind: 'event', title: `New guest: ${who}`, sub: String(company ?? ''), ...about };
  return { kind: 'lead', title: `New lead: ${who}`, sub: [company, source].filter(Boolean).join(' · '), ...about };
}

/** Whose writes are no arrival: the user knows of theirs, and a first import brings in the leads of years. */
const known: ReadonlySet<string> = new Set(['user', 'sync', 'import']);

export function noteArrival(list: LeadNews[], { action, table, actor, record }: Write): void {
  if (action === 'create' && table === 'lead' && !known.has(actor)) addNews(list, newsOf(record));
}

export function addNews(list: LeadNews[], news: LeadNews): void {
  list.push(news);
  if (list.length > mostKept) list.shift();
}
