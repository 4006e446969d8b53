import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { _listTypeIsListish } from '#book/lists/shared/list-type.ts';
import { readLayout } from '../../shared/layout-routes.ts';
import type { LayoutEntry, LayoutScope } from '../../shared/layout.ts';
import { loadTypeDefinitions } from '../type-definitions.ts';
import { _defaultEntityLayout, lifeCompany } from './default-layout.ts';
import { afterSaves, asStored } from './save-layout.ts';
import { _zvLayoutScope, baseScope } from './scope.ts';

/** Types whose pages no definition has a say in. */
const ownPages: ReadonlySet<string> = new Set(['company', 'contact', 'opportunity']);

/** Leaves out what is no entry: layouts also come from packs and colleagues. */
export function _ceStripCC(_type: string, layout: readonly LayoutEntry[]): LayoutEntry[] {
  return layout.filter((entry) => typeof entry?.type === 'string' && entry.type !== '');
}

/** The details card that took the place of the older one, which served every type. */
export function _detailCardUpgrade(type: string, layout: LayoutEntry[], _scope?: LayoutScope): LayoutEntry[] {
  const details = `${type}_details`;
  if (!ownPages.has(type) || layout.some((entry) => entry.type === details)) return layout;
  return layout.map((entry) => (entry.type === 'account' ? { ...entry, type: details } : entry));
}

export function _isListLikeType(type: string): boolean {
  return _listTypeIsListish(type, on._edtDef(type) ?? { type });
}

/** Lists that show their related records get the card whose rules gather them. */
export function _ensureListRulesCard(type: string, layout: LayoutEntry[], capabilities?: readonly string[]): LayoutEntry[] {
  if (ownPages.has(type) || !Array.isArray(layout) || !_isListLikeType(type)) return layout;
  const related = layout.findIndex((entry) => entry.type === 'related_records');
  const qualifies = related >= 0 || capabilities?.includes('related_records');
  if (!qualifies || layout.some((entry) => entry.type === 'list_rules')) return layout;
  return layout.toSpliced(related < 0 ? layout.length : related + 1, 0, { type: 'list_rules', enabled: true, w: 12, h: 4 });
}

/** Undefined when nothing is stored. What can't be read now is as it was: the next edit would store a page that nobody arranged. */
async function stored(type: string, scope: LayoutScope): Promise<LayoutEntry[] | undefined> {
  const answer = await afterSaves(() => ask(readLayout, { type, ...(scope && { scope }) }));
  const place = `${type} ${scope}`;
  if (answer.ok) asStored.set(place, JSON.stringify(answer.layout ?? []));
  const layout = JSON.parse(asStored.get(place) ?? '[]') as unknown;
  return Array.isArray(layout) && layout.length ? _ceStripCC(type, layout) : undefined;
}

/** The layout to draw. A shared view and the life page look like the record's own page until somebody arranges them. */
export async function loadEntityLayout(type: string, scope?: string): Promise<LayoutEntry[]> {
  const within = _zvLayoutScope(scope);
  const [found] = await Promise.all([stored(type, within), ownPages.has(type) || loadTypeDefinitions()]);
  const capabilities = ownPages.has(type) ? [] : (on._edtDef(type)?.capabilities ?? []);
  if (!found && within === 'life' && type === 'company') return lifeCompany();
  if (!found && within) return on.loadEntityLayout(type, baseScope);
  const layout = found ?? _ceStripCC(type, _defaultEntityLayout(type, capabilities));
  return _ensureListRulesCard(type, _detailCardUpgrade(type, layout, within), capabilities);
}
