import type { App } from '#core/server/app.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import type { Hierarchy } from './door.ts';

/** The ids that a company had before. */
export const olderIds = ['companyId', 'cardId'] as const;
/** A parent chain longer than this is a loop. */
const mostLevels = 100;

export function makeHierarchy({ store }: App): Hierarchy {
  /** An import may have left the id as a number. */
  function ofOlderId(id: string): string | undefined {
    store.ensureTable('company');
    const isIt = olderIds.map((field) => `${indexedValue(field)} IN (?, ?)`).join(' OR ');
    const forms = [id, String(Number(id)) === id ? Number(id) : id];
    return store.rawAll<{ id: string }>(`SELECT id FROM company WHERE ${isIt} ORDER BY rowid LIMIT 1`, [...forms, ...forms])[0]?.id;
  }
  const _hierFind: Hierarchy['_hierFind'] = (companyId) => {
    if (!companyId) return null;
    const known = store.get('company', companyId);
    // Notes and people name a partner in the same fields; no look at all companies is needed to tell that it is none.
    if (known || store.get('partner', companyId)) return known;
    const older = ofOlderId(companyId);
    return older ? store.get('company', older) : null;
  };
  const isDescendant: Hierarchy['isDescendant'] = (maybeChildId, ancestorId) => {
    let id: string | undefined = maybeChildId;
    for (let level = 0; id && level < mostLevels; level += 1) {
      const company = _hierFind(id);
      // A parent may be named by an id that it had before.
      if (id === ancestorId || company?.id === ancestorId) return true;
      id = company?.parentCompanyId;
    }
    return false;
  };
  return {
    _hierFind,
    isDescendant,
    parentAfterMerge(keeper, merged) {
      const above = merged.parentCompanyId;
      const parent = !keeper.parentCompanyId || isDescendant(keeper.id, merged.id) ? above : keeper.parentCompanyId;
      return parent && !isDescendant(parent, keeper.id) ? parent : undefined;
    },
  };
}
