import { hash } from 'node:crypto';
import type { Config } from '#core/shared/config.ts';
import type { Table } from '#core/shared/records.ts';
import type { Store } from '../store.ts';

export interface MemoOptions {
  db: Pick<Store, 'tableVersion'>;
  /** The tables that the report counts. */
  tables: readonly Table[];
  /** Whatever else it depends on, as text. */
  extra?(): string;
}

const longestMs = 600_000;

/** Gives the kept report while nothing that it counts has changed, for ten minutes and never past midnight. */
export function memoUsage<Report extends { lastActive?: string }>(
  raw: (config: Config) => Report | Promise<Report>,
  { db, tables, extra }: MemoOptions,
): (config: Config) => Promise<Report> {
  let kept: { key: string; at: number; report: Report } | undefined;
  const keyOf = (config: Config): string => {
    const versions = tables.map((table) => db.tableVersion(table)).join('.');
    const day = new Date().toISOString().slice(0, 10);
    return [versions, hash('md5', JSON.stringify(config)), attempt(() => extra?.()) ?? '', day].join('|');
  };
  return async (config) => {
    const key = keyOf(config);
    if (kept?.key === key && Date.now() - kept.at < longestMs) {
      return { ...structuredClone(kept.report), lastActive: new Date().toISOString() };
    }
    const report = await raw(config);
    const copy = attempt(() => structuredClone(report));
    kept = copy && { key, at: Date.now(), report: copy };
    return report;
  };
}

function attempt<Result>(work: () => Result): Result | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
