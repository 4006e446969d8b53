import { route, type Route } from '#core/shared/route.ts';

export interface Given {
  id: string;
  fields: Record<string, string>;
}
export const writeRecord: Route<Given, { ok: true; id: string }> = route('PUT', '/api/journey/:id');
export const changeRecord: Route<Given, { ok: true; id: string }> = route('POST', '/api/journey/:id');
