import { createHash } from 'node:crypto';
import type { SiteFiles } from './deploy.ts';

interface PageChange {
  path: string;
  title: string;
}
/** What publishing would change on the live site. */
export interface Changes {
  changed: PageChange[];
  added: PageChange[];
  removed: PageChange[];
  /** New or changed files that are no pages. */
  files: number;
  total: number;
  /** Of pages. */
  count: number;
}

export function fingerprints(files: SiteFiles): Record<string, string> {
  return Object.fromEntries(Object.entries(files).map(([path, { body }]) => [path, createHash('sha256').update(body).digest('hex')]));
}

/** One digest for a whole build. */
export function siteHash(files: SiteFiles): string {
  const all = Object.entries(fingerprints(files)).toSorted(([one], [other]) => (one < other ? -1 : 1));
  return createHash('sha256').update(JSON.stringify(all)).digest('hex');
}

interface Page {
  file: string;
  title: string;
}
export function titles(pages: Page[]): Record<string, string> {
  return Object.fromEntries(pages.map(({ file, title }) => [file, title]));
}

/** `lastPages` and `lastTitles` are what `fingerprints` and `titles` said of the last publish. */
export function changes(
  { lastPages = {}, lastTitles = {} }: { lastPages?: Record<string, string>; lastTitles?: Record<string, string> },
  build: { files: SiteFiles; pages: Page[] },
): Changes {
  const now = fingerprints(build.files);
  const named = titles(build.pages);
  const isPage = (path: string): boolean => path.endsWith('.html');
  const differing = Object.keys(now).filter((path) => now[path] !== lastPages[path]);
  const entries = (paths: string[], titleOf: (path: string) => string): PageChange[] =>
    paths
      .toSorted((one, other) => Number(other === '/index.html') - Number(one === '/index.html') || (one < other ? -1 : 1))
      .map((path) => ({ path, title: titleOf(path) }));
  const ofBuild = (path: string): string => named[path] || path;

  const pages = differing.filter(isPage);
  const changed = entries(
    pages.filter((path) => lastPages[path]),
    ofBuild,
  );
  const added = entries(
    pages.filter((path) => !lastPages[path]),
    ofBuild,
  );
  const removed = entries(
    Object.keys(lastPages).filter((path) => isPage(path) && !now[path]),
    (path) => lastTitles[path] || path.replace(/index\.html$/, ''),
  );
  return {
    changed,
    added,
    removed,
    files: differing.length - pages.length,
    total: Object.keys(now).length,
    count: changed.length + added.length + removed.length,
  };
}
