import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { RecordOf } from '#core/shared/records.ts';

const tables = ['activity', 'note', 'document'] as const;
export interface OnFile {
  activity: RecordOf<'activity'>[];
  note: RecordOf<'note'>[];
  document: RecordOf<'document'>[];
}
export const accountFile: Service<(companyId: string) => Promise<OnFile>> = service('what is on file of an account');

interface Filed {
  entityType?: string;
  entityId?: string;
  opportunityId?: string;
  oppId?: string;
  companyId?: string;
}

const dealsNamed = ({ entityType, entityId, opportunityId, oppId }: Filed): string[] =>
  [opportunityId, oppId, entityType === 'opportunity' && entityId].flatMap((id) => id || []);

/** What is filed on a deal says nothing about the account's others; what is filed on none tells of them all. */
export function tellsOf(dealId: string, filed: Filed): boolean {
  const deals = dealsNamed(filed);
  return !deals.length || deals.includes(dealId);
}

/** By the same rule: the deals that a record tells of, else its account and whatever it is filed on. */
export function toldOf(filed: Filed): (string | undefined)[] {
  const deals = dealsNamed(filed);
  return deals.length ? deals : [filed.entityId, filed.companyId];
}

const keptMs = 10_000;

/** A page rates all deals of its account: what they have in common is read once, and anew after any of it was written. */
export function makeAccountFile({ store }: App): (companyId: string) => Promise<OnFile> {
  let kept: { key: string; file: Promise<OnFile> } | undefined;

  async function read(companyId: string): Promise<OnFile> {
    const wanted = { entityId: [companyId], companyId: [companyId] };
    const [activity, note, document] = await Promise.all([
      store.findAny('activity', wanted),
      store.findAny('note', wanted),
      store.findAny('document', wanted),
    ]);
    return { activity, note, document };
  }

  return (companyId) => {
    const key = [companyId, ...tables.map((table) => store.tableVersion(table))].join();
    if (kept?.key === key) return kept.file;
    const now = { key, file: read(companyId) };
    kept = now;
    const letGo = (): void => void (kept === now && (kept = undefined));
    setTimeout(letGo, keptMs).unref();
    now.file.catch(letGo);
    return now.file;
  };
}
