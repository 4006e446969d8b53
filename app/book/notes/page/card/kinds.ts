import type { IconKey } from '#core/page/kit.ts';
import { _zvNoteBucket, type HistoryRow, type RowKind } from '../../shared/row.ts';

/** How each kind of row is marked, and what its quick filter is called; in the order of the filters. */
export const TILES: { readonly [Kind in RowKind]: { icon: IconKey; label: string } } = {
  email: { icon: 'mail', label: 'Mail' },
  meeting: { icon: 'calendar', label: 'Meetings' },
  note: { icon: 'note', label: 'Notes' },
  task: { icon: 'check', label: 'Tasks' },
  intel: { icon: 'lightbulb', label: 'Intel' },
  file: { icon: 'file', label: 'Files' },
  system: { icon: 'gear', label: 'System' },
  ai: { icon: 'sparkle', label: 'AI' },
};

export function iconOf(row: HistoryRow): IconKey {
  const type = row._act ? row.activityType || row._act.activityType || '' : (row.noteType ?? '');
  return /call/i.test(type) ? 'phone' : TILES[_zvNoteBucket(row)].icon;
}
