import { createHash } from 'node:crypto';
import { pause } from '#core/server/pause.ts';
import type { Changes, PageChange } from '../../shared/website-routes.ts';
import type { SiteFiles } from './deploy.ts';

/** A digest of each file, by its path. */
export async function fingerprints(files: SiteFiles): Promise<Record<string, string>> {
  const prints: Record<string, string> = {};
  for (const [path, { body }] of Object.entries(files)) {
    prints[path] = createHash('sha256').update(body).digest('hex');
    await pause();
  }
  return prints;
}

/** One digest for a whole build, from its fingerprints. */
export function siteHash(prints: Record<string, string>): string {
  const all = Object.entries(prints).toSorted(([one], [other]) => (one < other ? -1 : 1));
  return createHash('sha256').update(JSON.stringify(all)).digest('hex');
}

interface Page {
  file: string;
  title: string;
}
export function titles(pages: readonly Page[]): Record<string, string> {
  return Object.fromEntries(pages.map(({ file, title }) => [file, title]));
}

const isPage = (path: string): boolean => path.endsWith('.html');
const homeFirst = (one: string, other: string): number =>
  Number(other === '/index.html') - Number(one === '/index.html') || (one < other ? -1 : 1);

/** How a build differs from the last publish, of which the fingerprints and titles are kept. */
export function changes(
  { lastPages = {}, lastTitles = {} }: { lastPages?: Record<string, string>; lastTitles?: Record<string, string> },
  now: Record<string, string>,
  pages: readonly Page[],
): Changes {
  const named = titles(pages);
  const listed = (paths: string[], titleOf: (path: string) => string): PageChange[] =>
    paths.toSorted(homeFirst).map((path) => ({ path, title: titleOf(path) }));
  // An address that leads on to another now is called as its page was.
  const ofBuild = (path: string): string => named[path] || lastTitles[path] || path;

  const differing = Object.keys(now).filter((path) => now[path] !== lastPages[path]);
  const [old, fresh] = [differing.filter((path) => lastPages[path]), differing.filter((path) => !lastPages[path])];
  const gone = Object.keys(lastPages).filter((path) => isPage(path) && !now[path]);
  const changed = listed(old.filter(isPage), ofBuild);
  const added = listed(fresh.filter(isPage), ofBuild);
  const removed = listed(gone, (path) => lastTitles[path] || path.replace(/index\.html$/, ''));
  return {
    changed,
    added,
    removed,
    files: differing.length - changed.length - added.length,
    total: Object.keys(now).length,
    count: changed.length + added.length + removed.length,
  };
}
