import { ask } from '#core/page/ask.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import type { LayoutEntry } from '#book/record-page/shared/layout.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { blocksOf } from '../../shared/custom-card.ts';

interface Relation {
  targetType: string;
  label: string;
  /** The record's fields that may hold the other's id. */
  ids: readonly string[];
}
/** The records that one can refer to. */
export const _CC_RELATIONS: Readonly<Record<string, Relation>> = {
  company: { targetType: 'company', label: 'Account', ids: ['companyId', 'accountId'] },
  contact: { targetType: 'contact', label: 'Contact', ids: ['contactId', 'primaryContactId'] },
  opportunity: { targetType: 'opportunity', label: 'Deal', ids: ['opportunityId', 'oppId'] },
  lead: { targetType: 'lead', label: 'Lead', ids: ['leadId'] },
};

export function _ccRefId(record: AnyRecord, relation: string): string {
  return firstText(record, ...(_CC_RELATIONS[relation]?.ids ?? []));
}

export function _ccRelationsFor(_type: string, record: AnyRecord): { rel: string; label: string }[] {
  return Object.entries(_CC_RELATIONS).flatMap(([rel, { label }]) => (_ccRefId(record, rel) ? { rel, label } : []));
}

export async function _ccFetchRecord(type: string, id: string): Promise<AnyRecord | null> {
  const answer = await ask(oneRecord, { type: type as TableName, id });
  return answer.ok ? answer.record : null;
}

export type Bound = { [relation: string]: AnyRecord | null };

/** Reads the related records that the cards of a page show; null where the record refers to none. */
export async function _ccResolveBindings(_type: string, record: AnyRecord, layout: readonly LayoutEntry[]): Promise<Bound> {
  const relations = new Set(layout.flatMap(blocksOf).flatMap(({ binding }) => binding?.relation ?? []));
  const found: Bound = {};
  for (const relation of relations) {
    const known = Object.hasOwn(_CC_RELATIONS, relation) && _CC_RELATIONS[relation];
    if (!known) continue;
    const id = _ccRefId(record, relation);
    found[relation] = id ? await _ccFetchRecord(known.targetType, id) : null;
  }
  return found;
}
