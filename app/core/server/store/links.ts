import type { LinkChange, Store } from '../store.ts';
import { inWords } from '../trouble.ts';
import type { Database } from './database.ts';

export interface LinkSettings {
  /** Hears of each link that came or went; one that stood already is no news. */
  onLink?(change: LinkChange): void;
}

/** Links between records: two rows each, one a direction. */
export function makeLinks(db: Database, { onLink }: LinkSettings = {}): Pick<Store, 'link' | 'unlink' | 'getLinked'> {
  const add = db.prepare('INSERT OR IGNORE INTO _links (from_id, to_id) VALUES (?, ?), (?, ?)');
  const remove = db.prepare('DELETE FROM _links WHERE (from_id = ? AND to_id = ?) OR (from_id = ? AND to_id = ?)');
  const linked = db.prepare<[string], string>('SELECT to_id FROM _links WHERE from_id = ?').pluck();
  const write = async (action: LinkChange['action'], a: string, b: string): Promise<void> => {
    try {
      if ((action === 'link' ? add : remove).run(a, b, b, a).changes) onLink?.({ action, a, b });
    } catch (error) {
      throw inWords(error);
    }
  };
  return {
    link: (a, b) => write('link', a, b),
    unlink: (a, b) => write('unlink', a, b),
    getLinked: (id) => linked.all(id),
  };
}
