import { route, type Route } from '#core/shared/route.ts';

/** Somebody whom Apollo lists. Until they are revealed, their surname may be hidden. */
export interface ApolloPerson {
  id: string;
  name?: string;
  firstName?: string;
  lastName?: string;
  title?: string;
}

export function apolloName({ name, firstName, lastName }: ApolloPerson): string {
  return name || [firstName, lastName].filter(Boolean).join(' ');
}

export const apolloPeople: Route<
  { companyId: string; page?: number },
  { ok: true; people: ApolloPerson[]; page?: number; totalPages?: number }
> = route('POST', '/api/apollo/people-search');

export interface ApolloImport {
  ok: true;
  /** The contacts that were made, and those that were on file already. */
  created: { id?: string }[];
  skipped: { id?: string }[];
  /** Not added, for Apollo gave no full details. */
  notRevealed?: unknown[];
  revealError?: string;
}
/** Takes the people as the search returned them. */
export const importApolloPeople: Route<{ companyId: string; people: ApolloPerson[] }, ApolloImport> = route(
  'POST',
  '/api/apollo/import-people',
);
