import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { LayoutEntry, LayoutScope } from '../../shared/layout.ts';
import { readLayout } from '../../shared/layout-routes.ts';
import { shippedLayout } from '../../shared/shipped-layouts.ts';
import { _zvLayoutScope, baseScope } from './scope.ts';

/** Undefined when nothing is stored, or it can't be read. */
async function stored(type: string, scope: LayoutScope): Promise<LayoutEntry[] | undefined> {
  const answer = await ask(readLayout, { type, ...(scope && { scope }) });
  return answer.ok && Array.isArray(answer.layout) && answer.layout.length ? answer.layout : undefined;
}

/** What a company that is kept in life mode, such as a school or a clinic, shows. */
export function lifeCompany(): LayoutEntry[] {
  return [
    { type: 'life_details', enabled: true, w: 12, h: 2 },
    { type: 'life_location', enabled: true, w: 6, h: 3, when: 'address' },
    { type: 'life_obligations', enabled: true, w: 6, h: 3 },
    { type: 'email_history', enabled: true, w: 12, h: 2 },
    { type: 'documents', enabled: true, w: 6, h: 2 },
    { type: 'notes', enabled: true, w: 6, h: 2 },
  ];
}

/** The layout to draw. A shared view and the life page look like the record's own page until somebody arranges them. */
export async function loadEntityLayout(type: string, scope?: string): Promise<LayoutEntry[]> {
  const within = _zvLayoutScope(scope);
  const found = await stored(type, within);
  if (found) return found;
  if (within === 'life' && type === 'company') return lifeCompany();
  if (within) return on.loadEntityLayout(type, baseScope);
  return shippedLayout(type) ?? [{ type: 'entity_details', enabled: true, x: 1, y: 1, w: 12, h: 4 }];
}
