import { route, type Route } from '#core/shared/route.ts';

/** The book on one screen. */
export interface BookSummary {
  ok: true;
  at: string;
  people: { contacts: number; hot: number; noAccount: number; placeable: number; leads: number };
  accounts: { total: number; customers: number; withPeople: number; withoutPeople: number };
  deals: { open: number; openValue: number; won: number; wonValue: number; lost: number };
  /** The agents' proposals. */
  waiting: { total: number; byKind: Record<string, number> };
  packs: string[];
  text: { openValue: string; wonValue: string };
}
export const bookSummary: Route<object, BookSummary> = route('GET', '/api/mcp/summary');

export function markdown({ at, people, accounts, deals, waiting, packs, text }: BookSummary): string {
  const grouped = (count: number): string => count.toLocaleString();
  const kinds = Object.entries(waiting.byKind).map(([kind, count]) => `- ${count} × ${kind.replace(/^qvl\./, '').replaceAll('_', ' ')}`);
  const placeable = people.placeable ? ` (${people.placeable} can be placed by name or domain — link_contacts_to_accounts)` : '';
  const sections = [
    ['# The book, right now'],
    [`_${new Date(at).toLocaleString()}_`],
    [
      '## People',
      `- ${grouped(people.contacts)} contacts${people.hot ? ` · ${people.hot} hot` : ''}`,
      `- ${grouped(people.leads)} leads`,
      `- ${people.noAccount} with no account link${placeable}`,
    ],
    [
      '## Accounts',
      `- ${grouped(accounts.total)} accounts · ${accounts.customers} customers`,
      `- ${grouped(accounts.withPeople)} with at least one contact · ${grouped(accounts.withoutPeople)} with none (query_records company contactCount = 0)`,
    ],
    ['## Deals', `- ${deals.open} open · ${text.openValue}`, `- ${deals.won} won · ${text.wonValue} · ${deals.lost} lost`],
    ['## Waiting on you', ...kinds, kinds.length ? '- zovira_waiting lists them with ids' : '- nothing'],
    ...(packs.length ? [['## Packs active', `- ${packs.join(', ')}`]] : []),
  ];
  return sections.map((lines) => `${lines.join('\n')}\n`).join('\n');
}
