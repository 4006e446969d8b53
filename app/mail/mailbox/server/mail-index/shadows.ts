import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { accountFilter } from '../../shared/account-query.ts';
import { _ctTallyOne, noCounts, type Counts } from '../lists/tally.ts';
import type { MailIndex } from './mail-index.ts';
import { keyOf, type MailKey, type Scope } from './tables.ts';

/** Side-by-side checks: what a screen worked out without the index is compared with the index, and the outcome logged. */
export interface Shadows {
  _mxShadowBuckets(buckets: ReadonlyMap<string, Counts>, acctQ: string, primary: string, ms: number): void;
  /** `candidates` are the mails that a record's page considered, and `scopeHit` is its test. */
  _mxShadowAccount<Mail extends MailKey>(
    accType: string,
    scope: Scope,
    candidates: readonly Mail[],
    scopeHit: (mail: Mail) => boolean,
  ): void;
}

type Compared = Pick<MailIndex<never>, 'bucketGroups' | 'idsScope'>;

const bucketsEveryMs = 60_000;
const accountEveryMs = 5 * 60_000;
const mostAccounts = 5000;
const compared = ['inCount', 'outCount', 'unread', 'total', 'lastAt', 'lastInAt'] as const;

/** Milliseconds since a reading of `performance.now()`, as the log shows them. */
export const since = (began: number): string => (performance.now() - began).toFixed(1);

function differenceOf(key: string, list: Counts | undefined, index: Counts | undefined): string {
  if (!list || !index) return `${key} only in the ${list ? 'list' : 'index'} (${(list ?? index)?.total})`;
  const fields = compared.filter((field) => list[field] !== index[field]).map((field) => `${field} ${list[field]}/${index[field]}`);
  return fields.length ? `${key} ${fields.join(', ')}` : '';
}

function examples(label: string, keys: string[]): string {
  const some = keys.slice(0, 3).map((key) => key.replace('\u0001', '/'));
  return some.length ? ` ${label} e.g. ${some.join(', ')}` : '';
}

export function makeShadows(
  app: App,
  log: (line: string) => void,
  index: { current(): Promise<Compared | undefined>; filled(): Compared | undefined },
): Shadows {
  let bucketsAt = -Infinity;
  const accountsAt = new Map<string, number>();
  const later = (work: () => Promise<void>): void =>
    app.after('a check of the mail index', 0, () => work().catch((error: Error) => app.log(`[mail-index] shadow: ${error.stack}`)));

  return {
    _mxShadowBuckets(buckets, acctQ, primary, ms) {
      later(async () => {
        const from = app.now() - bucketsAt >= bucketsEveryMs && (await index.current());
        if (!from) return;
        bucketsAt = app.now();
        const began = performance.now();
        const _mxKeep = accountFilter(acctQ, primary);
        const sums = new Map<string, Counts>();
        await eachInSteps(await from.bucketGroups(), (group) => {
          if (!_mxKeep(group)) return;
          if (!sums.has(group.bk)) sums.set(group.bk, noCounts());
          _ctTallyOne(sums.get(group.bk)!, group.last, group.bd, group.un, group.n);
        });
        const sizes = `list ${buckets.size} buckets (${ms.toFixed(1)} ms), index ${sums.size} (${since(began)} ms)`;
        const keys = new Set([...buckets.keys(), ...sums.keys()]);
        const differ: string[] = [];
        await eachInSteps(keys, (key) => {
          const difference = differenceOf(key, buckets.get(key), sums.get(key));
          if (difference) differ.push(difference);
        });
        const some = differ.length ? ` e.g. ${differ.slice(0, 4).join(' | ')}` : '';
        log(
          `shadow buckets${acctQ && ` [${acctQ.slice(0, 60)}]`}: ${sizes}, same ${keys.size - differ.length}, differ ${differ.length}${some}`,
        );
      });
    },
    _mxShadowAccount(accType, scope, candidates, scopeHit) {
      const from = index.filled();
      const record = `${accType || 'company'}:${scope.acct}`;
      if (!from || app.now() - (accountsAt.get(record) ?? -Infinity) < accountEveryMs) return;
      if (accountsAt.size > mostAccounts) accountsAt.clear();
      accountsAt.set(record, app.now());
      later(async () => {
        const asked = performance.now();
        const named = new Set(from.idsScope(scope).map(keyOf));
        const ofIndex = `index ${named.size} (${since(asked)} ms)`;
        const began = performance.now();
        const found = { page: 0, missing: [] as string[], extra: [] as string[] };
        await eachInSteps(candidates, (mail) => {
          const isHit = scopeHit(mail);
          if (isHit) found.page += 1;
          if (isHit !== named.has(keyOf(mail))) found[isHit ? 'missing' : 'extra'].push(keyOf(mail));
        });
        const { page, missing, extra } = found;
        const ofPage = `page ${page} of ${candidates.length} (${Math.round(performance.now() - began)} ms)`;
        const counts = `missing ${missing.length}, extra ${extra.length}`;
        log(`shadow ${record}: ${ofPage}, ${ofIndex}, ${counts}${examples('missing', missing)}${examples('extra', extra)}`);
      });
    },
  };
}
