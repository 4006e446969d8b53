import type { Store } from '../store.ts';
import type { Database } from './database.ts';

/** Links between records: two rows each, one a direction. */
export function makeLinks(db: Database): Pick<Store, 'link' | 'unlink' | 'getLinked'> {
  const add = db.prepare('INSERT OR IGNORE INTO _links (from_id, to_id) VALUES (?, ?), (?, ?)');
  const remove = db.prepare('DELETE FROM _links WHERE (from_id = ? AND to_id = ?) OR (from_id = ? AND to_id = ?)');
  const linked = db.prepare<[string], string>('SELECT to_id FROM _links WHERE from_id = ?').pluck();
  return {
    link: async (a, b) => void add.run(a, b, b, a),
    unlink: async (a, b) => void remove.run(a, b, b, a),
    getLinked: (id) => linked.all(id),
  };
}
