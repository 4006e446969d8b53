import type { App } from '#core/server/app.ts';
import { tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import '../shared/ai-fill.ts';

const longest = 4000;

/** What the organization says of its products; empty when it says nothing. */
export function productInfo({ loadConfig, store }: App): string {
  const own = firstText(loadConfig(), 'productInfo') || firstText(store.get(tableName('org'), 'org_main') ?? {}, 'productInfo');
  return (own || firstText(loadConfig(), 'companyDescription')).slice(0, longest);
}
