import type { BaseRecord } from '#core/shared/records.ts';
import type { ColumnFilters } from '#book/records/shared/column-filter.ts';

/** What readers of a list and the composer see of each member. */
export interface ListItem {
  name: string;
  /** A full address, or empty. */
  url: string;
  domain: string;
  note: string;
  /** The record that it stands for; a pasted link has none. */
  record?: { type: string; id: string };
}

/** Records are members by their links to the list; more come from pasted links and from rules. */
export interface List extends BaseRecord {
  name?: string;
  description?: string;
  listItems?: ListItem[];
  /** An older name of `listItems`. */
  items?: ListItem[];
  /** `rules` for a list made from a view. */
  kind?: string;
  entityType?: string;
  colFilters?: ColumnFilters;
  viewId?: string;
  rules?: ListRules;
  /** Who was taken off by hand while the rules match them: those stay off until they match anew. */
  _takenOff?: string[];
  insertCount?: number;
  source?: string;
}

export interface ListCondition {
  field?: string;
  op?: string;
  value?: unknown;
}
/** The rules that the list's own page edits. */
export interface ListRules {
  entityType?: string;
  /** `any`: one condition is enough. */
  match?: string;
  autoGrow?: boolean;
  conditions?: ListCondition[];
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    list: List;
  }
}
