import type { MatchedRecord } from '../../shared/list-rules.ts';
import type { ListCondition, ListRules } from '../../shared/list.ts';

export interface EditedRules {
  entityType: string;
  match: 'all' | 'any';
  autoGrow: boolean;
  /** The rows as they were last read from the page. */
  conds: ListCondition[];
}
export interface Evaluation {
  count?: number;
  matched: MatchedRecord[];
}

/** The rules of each list as the user edits them, by the list's id. */
export const _lrState: { [listId: string]: EditedRules } = {};

/** Takes over the stored rules of a list. */
export function editRules(listId: string, rules: ListRules = {}): EditedRules {
  const { entityType = 'contact', match, autoGrow = false, conditions = [] } = rules;
  return (_lrState[listId] = {
    entityType,
    match: match === 'any' ? 'any' : 'all',
    autoGrow,
    conds: conditions.length ? conditions.map((one) => ({ ...one })) : [{}],
  });
}
