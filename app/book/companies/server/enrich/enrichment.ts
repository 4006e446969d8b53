import type { App } from '#core/server/app.ts';
import type { EnrichProvider } from '../../shared/enrich-provider.ts';
import type { Enrichment } from '../door.ts';
import { makeApollo } from './apollo.ts';

/** Every database that companies and people can be looked up in, with the setting that holds its key. */
const ENRICH_PROVIDERS: readonly { setting: 'apolloApiKey'; make(app: App): EnrichProvider }[] = [
  { setting: 'apolloApiKey', make: makeApollo },
];

export function makeEnrichment(app: App): Enrichment {
  const { store } = app;
  return {
    enrichProvider: () => ENRICH_PROVIDERS.find(({ setting }) => app.loadConfig()[setting])?.make(app),
    async _apolloCo(reference) {
      if (!reference) return null;
      const known = store.get('company', reference) ?? store.get('company', reference.replace(/^Card-/, ''));
      const other = { companyId: [reference], cardId: [reference] };
      return known ?? (await store.findAny('company', other as object).catch(() => []))[0] ?? null;
    },
  };
}
