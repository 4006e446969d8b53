import type { Database } from 'better-sqlite3';

export interface Website {
  id: string;
  name: string;
  /** With its scheme. */
  url: string;
}

/** The newest companies that have a website and pass the condition. */
export function websites(db: Database, condition: string, most: number): Website[] {
  const sql = `SELECT id, coalesce(data ->> '$.companyName', id) AS name, data ->> '$.companyUrl' AS url FROM company
    WHERE data ->> '$.companyUrl' <> '' AND ${condition} ORDER BY rowid DESC LIMIT ?`;
  return db
    .prepare<[number], Website>(sql)
    .all(most)
    .map((site) => ({ ...site, url: /^https?:/i.test(site.url) ? site.url : `https://${site.url}` }));
}

/** Does the same with each of many sites, `atOnce` at a time. */
export async function eachAtOnce<Item>(items: readonly Item[], atOnce: number, work: (item: Item) => Promise<void>): Promise<void> {
  const left = [...items];
  const next = async (): Promise<void> => {
    for (let item = left.shift(); item; item = left.shift()) await work(item);
  };
  await Promise.all(Array.from({ length: atOnce }, next));
}
