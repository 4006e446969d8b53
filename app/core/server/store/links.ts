import type { Store } from '../store.ts';
import { inWords } from '../trouble.ts';
import type { Database } from './database.ts';

/** Links between records: two rows each, one a direction. */
export function makeLinks(db: Database): Pick<Store, 'link' | 'unlink' | 'getLinked'> {
  const add = db.prepare('INSERT OR IGNORE INTO _links (from_id, to_id) VALUES (?, ?), (?, ?)');
  const remove = db.prepare('DELETE FROM _links WHERE (from_id = ? AND to_id = ?) OR (from_id = ? AND to_id = ?)');
  const linked = db.prepare<[string], string>('SELECT to_id FROM _links WHERE from_id = ?').pluck();
  const write = async (statement: typeof add, a: string, b: string): Promise<void> => {
    try {
      statement.run(a, b, b, a);
    } catch (error) {
      throw inWords(error);
    }
  };
  return {
    link: (a, b) => write(add, a, b),
    unlink: (a, b) => write(remove, a, b),
    getLinked: (id) => linked.all(id),
  };
}
