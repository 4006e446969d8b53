/** Which partner or record of the user's own types a mail domain belongs to. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { domOf } from '#core/shared/domain.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import { isFirms } from '#mail/mailbox/shared/free-mail.ts';
import { customTypes } from '#book/records/server/door.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { builtInTypes, type DomainRecord } from '../shared/domain-records.ts';
import { type Brands, brandsOf, squashedNames } from './brands.ts';

export const recordsAtDomains: Service<() => Promise<(domain: string) => DomainRecord | null>> = service('records by mail domain');

const leastName = 4;
/** A shorter word begins too many names. */
const leastBrand = 5;

/** The partners come first where their type has no definition of its own. */
function typesOf({ use }: App): Map<string, string> {
  const own = [...use(customTypes).all()].filter(([type]) => !builtInTypes.has(type) && isTableName(type));
  const named = own.map(([type, { labelSingular, label }]) => [type, labelSingular || label || type] as const);
  return new Map(named.some(([type]) => type === 'partner') ? named : [['partner', 'Partner'], ...named]);
}

function find(domain: string, byDomain: ReadonlyMap<string, DomainRecord>, names: Brands<DomainRecord>, brands: Brands<DomainRecord>) {
  const name = domOf(domain);
  const [root = ''] = name.split('.');
  // Who has an address at outlook.com is not with the partner "Outlook Consulting".
  if (!isFirms(name)) return null;
  const own = byDomain.get(name) ?? names.exact(root);
  if (own || root.length < leastBrand) return own ?? null;
  const best = [...brands.longer(root), ...brands.shorter(root)].reduce<{ key: string; value?: DomainRecord }>(
    (longest, one) => (one.key.length > longest.key.length ? one : longest),
    { key: '' },
  );
  return best.value ?? null;
}

export function makeRecordsAtDomains(app: App): () => Promise<(domain: string) => DomainRecord | null> {
  const version = (): string =>
    [...typesOf(app)].map(([type, label]) => `${type} ${label} ${app.store.tableVersion(tableName(type))}`).join();
  return keptBy(app, 'records by mail domain', version, async () => {
    const byDomain = new Map<string, DomainRecord>();
    const byName = new Map<string, DomainRecord>();
    for (const [type, singular] of typesOf(app)) {
      const fields = ['url', 'website', 'companyUrl', 'domain', 'name', 'title', 'label', 'deleted'];
      await eachInSteps(await app.store.findLiteSoon(tableName(type), fields), (row) => {
        if (row['deleted']) return;
        const name = String(row['name'] || row['title'] || row['label'] || row.id);
        const entry = { type, id: row.id, name, singular };
        const domain = ownDomain(row['url'] || row['website'] || row['companyUrl'] || row['domain']);
        if (isFirms(domain) && !byDomain.has(domain)) byDomain.set(domain, entry);
        for (const word of squashedNames(row['name'])) if (word.length >= leastName && !byName.has(word)) byName.set(word, entry);
      });
    }
    function* namesAndRoots(): Iterable<readonly [string, DomainRecord]> {
      yield* byName;
      for (const [domain, entry] of byDomain) yield [domain.split('.')[0]!, entry];
    }
    const [names, brands] = [await brandsOf(byName, leastName), await brandsOf(namesAndRoots(), leastBrand)];
    return (domain: string) => find(domain, byDomain, names, brands);
  });
}
