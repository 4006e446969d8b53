import { Parser } from 'htmlparser2';
import { withoutDepths } from '#core/server/without-depths.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { tableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { everyWebLink, isWebLink, unwrap } from '../shared/links.ts';

// An older importer cut long links to their host and "/…". The HTML of the same mail still has them whole.

export interface MessageLink {
  /** As it is written in the HTML, in lower case. */
  host: string;
  url: string;
  /** In lower case; empty for a link that is written out. */
  label: string;
}

const cut = '/…';
const stubs = /https?:\/\/([^\s<>()[\]"'/]+)\/…/gi;
const longestLink = 4000;
const plain = (text: string): string => text.replace(/\s+/g, ' ').trim().toLowerCase();

/** The anchors of a mail in their order, then the links that are only written out. */
export function linksOf(html: string): MessageLink[] {
  const anchors: { href: string; label: string }[] = [];
  let open: (typeof anchors)[number] | undefined;
  let outside = '';
  function write(text: string): void {
    if (open) open.label += text;
    else outside += text;
  }
  new Parser({
    onopentag(name, { href = '' }) {
      write(' ');
      if (name === 'a' && isWebLink(href.trim())) anchors.push((open = { href: href.trim(), label: '' }));
    },
    ontext: write,
    onclosetag(name) {
      if (name === 'a') open = undefined;
      write(' ');
    },
  }).end(withoutDepths(html));
  const known = new Set(anchors.flatMap(({ href }) => [href, unwrap(href)]));
  const written = (outside.match(everyWebLink) ?? []).map((link) => link.replace(/(?<![.,;:!])[.,;:!]+$/, ''));
  const bare = written.filter((href) => !known.has(href) && !href.endsWith('…')).map((href) => ({ href, label: '' }));
  return [...anchors, ...bare]
    .map(({ href, label }) => ({ host: plain(/^https?:\/\/([^/?#]*)/i.exec(href)?.[1] ?? ''), url: unwrap(href), label: plain(label) }))
    .filter(({ host, url }) => host && url.length <= longestLink);
}

function onlyUrl(links: readonly MessageLink[]): string | undefined {
  return links.every(({ url }) => url === links[0]!.url) ? links[0]?.url : undefined;
}

/** Puts the links back that can be told for sure, by their label, by being the host's only one, or by their order. */
export function heal(text: string, html: string): string {
  if (!text.includes(cut)) return text;
  const byHost = Map.groupBy(linksOf(html), ({ host }) => host);
  const stubsByHost = Map.groupBy(text.matchAll(stubs), ([, host]) => host!.toLowerCase());
  return text.replace(stubs, (stub, written: string, at: number) => {
    const [links = [], alike = []] = [byHost.get(written.toLowerCase()), stubsByHost.get(written.toLowerCase())];
    const before = plain(text.slice(Math.max(0, at - 160), at));
    const inOrder = links.length === alike.length ? links[alike.findIndex(({ index }) => index === at)]?.url : undefined;
    const url = onlyUrl(links.filter(({ label }) => label.length > 2 && before.endsWith(label))) ?? onlyUrl(links) ?? inOrder;
    // That importer also joined a label and its link without a space.
    return url ? `${/[a-z0-9]/i.test(text[at - 1] ?? '') ? ' ' : ''}${url}` : stub;
  });
}

type Texts = { [field: string]: unknown };

/** Heals the texts of a stored mail in place; true when one changed. */
export function healRecord(record: Texts): boolean {
  const { html, segments } = record;
  if (typeof html !== 'string') return false;
  const parts = Array.isArray(segments) ? (segments as (Texts | null)[]) : [];
  const places = [[record, 'body'] as const, [record, 'text'] as const, ...parts.map((segment) => [segment, 'text'] as const)];
  let isChanged = false;
  for (const [holder, field] of places) {
    const text = holder?.[field];
    if (!holder || typeof text !== 'string') continue;
    holder[field] = heal(text, html);
    isChanged ||= holder[field] !== text;
  }
  return isChanged;
}

const migrations = tableName('migration');
const mark = 'link-heal-1111';
/** Each row holds a whole message. */
const rowsAtOnce = 40;

/** The ids of the rows that hold a cut link, among a few rows at a time. */
function* cutRows(store: Store): Iterable<string[]> {
  const [{ last }] = store.rawAll('SELECT max(rowid) AS last FROM email_send') as [{ last: number | null }];
  const among = 'SELECT id FROM email_send WHERE rowid > ? AND rowid <= ? AND instr(data, ?)';
  for (let from = 0; from < (last ?? 0); from += rowsAtOnce) {
    yield store.rawAll<{ id: string }>(among, [from, from + rowsAtOnce, cut]).map(({ id }) => id);
  }
}

/** Writes past the store's own way, and stamps nothing: the message itself did not change. */
function healRow(store: Store, id: string, dry: boolean): 'healed' | 'left' | 'bad' {
  let record: Texts;
  try {
    record = JSON.parse(store.rawAll<{ data: string }>('SELECT data FROM email_send WHERE id = ?', [id])[0]!.data) as Texts;
    if (!healRecord(record)) return 'left';
  } catch {
    return 'bad';
  }
  if (!dry) store.rawRun('UPDATE email_send SET data = ? WHERE id = ?', [JSON.stringify(record), id]);
  return 'healed';
}

export type Healed = { ok: true; skipped: true } | ({ ok: true } & Record<'seen' | 'healed' | 'left' | 'bad', number>) | Refused;

/** Once for an install, unless it is forced; a dry run only counts. */
export async function healStored(
  { store, log, now }: App,
  { force = false, dry = false }: { force?: boolean; dry?: boolean } = {},
): Promise<Healed> {
  try {
    if (!force && store.get(migrations, mark)) return { ok: true, skipped: true };
    store.ensureTable('email_send');
    const counts = { seen: 0, healed: 0, left: 0, bad: 0 };
    await eachInSteps(cutRows(store), (ids) => {
      for (const id of ids) counts[healRow(store, id, dry)] += 1;
      counts.seen += ids.length;
    });
    if (!dry) await store.put(migrations, { id: mark, at: new Date(now()).toISOString(), ...counts }, { actor: 'system' });
    const { seen, healed, left, bad } = counts;
    log(
      `[mail] link heal: ${seen} emails carried a cut link; ${healed} put back, ${left} left as they were${bad ? `, ${bad} unreadable` : ''}`,
    );
    return { ok: true, ...counts };
  } catch (error) {
    log(`[mail] link heal failed: ${reasonOf(error)}`);
    return { ok: false, error: reasonOf(error) };
  }
}
