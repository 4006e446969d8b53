import type { App } from '#core/server/app.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { address } from '#core/shared/addresses.ts';
import { tableName } from '#core/shared/records.ts';
import { linkedPages, type LinkedPage } from '../shared/page-links.ts';
import type { PageLinks } from './door.ts';

const noToken = '0'.repeat(32);

async function isLive(app: App, page: LinkedPage, url: string): Promise<boolean> {
  try {
    const answer = await app.fetch('Looks whether links can show a richer preview', `${url}?r=${noToken}`, {
      signal: AbortSignal.timeout(10_000),
    });
    const head = (await bodyUpTo(answer, 1024 * 1024)).toString();
    return page === 'zone' ? answer.headers.has('x-zv-zone-page') : head.includes('og:title');
  } catch {
    return false;
  }
}

async function rewriteLinks({ store }: App, storedLinks: PageLinks, from: string, to: string): Promise<void> {
  const moved = (value: unknown): unknown => {
    if (typeof value === 'string') return value.startsWith(from) ? to + value.slice(from.length) : value;
    return value && typeof value === 'object' ? Object.fromEntries(Object.entries(value).map(([key, link]) => [key, moved(link)])) : value;
  };
  for (const [name, fields] of Object.entries(storedLinks)) {
    const table = tableName(name);
    const ids: string[] = [];
    await eachInSteps(await store.findLiteSoon(table, fields), (row) => {
      if (fields.some((field) => String(row[field]).includes(from))) ids.push(row.id);
    });
    for (const id of ids) {
      const record = store.get(table, id);
      await store.patch(table, id, Object.fromEntries(fields.map((field) => [field, moved(record?.[field])])), { actor: 'system' });
    }
  }
}

/** Finds the named routes that have gone live, and moves the stored links to them. Asks nothing where no such page is kept. */
export async function probePageRoutes(app: App): Promise<void> {
  const config = app.loadConfig();
  const site = address(config, 'siteBaseUrl');
  const ofPages: PageLinks = Object.assign({}, ...app.gather('pageLinks'));
  if (!site || !Object.keys(ofPages).some((name) => app.store.count(tableName(name)))) return;
  for (const page of ['zone', 'zevir'] as const) {
    const { plain, named, own } = linkedPages[page];
    if (config[own] || config.livePageRoutes?.includes(site + named) || !(await isLive(app, page, site + named))) continue;
    await rewriteLinks(app, { ...ofPages, prospect_room: ['url', 'tokenUrl'] }, site + plain, site + named);
    await app.saveConfig(({ livePageRoutes = [] }) => ({ livePageRoutes: [...livePageRoutes, site + named] }));
  }
}
