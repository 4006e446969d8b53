import { service, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { LeadNews } from '../shared/news.ts';

const mostKept = 200;

/** The leads that nobody entered, here or on a colleague’s install, the latest last. Windows ask for what is new since they opened, so none is kept longer than the server runs. */
export const arrivals: Service<LeadNews[]> = service('lead arrivals');

function newsOf({ id, createdAt, name, email, source, company }: AnyRecord): LeadNews {
  const sub = [company, source].filter(Boolean).join(' · ');
  return { kind: 'lead', at: String(createdAt), title: `New lead: ${name || email || 'someone'}`, sub, entityType: 'lead', entityId: id };
}

export function noteArrival(list: LeadNews[], { action, table, actor, record }: Write): void {
  if (action !== 'create' || table !== 'lead' || actor === 'user' || actor === 'sync') return;
  list.push(newsOf(record));
  if (list.length > mostKept) list.shift();
}
