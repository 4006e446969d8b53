// The parts of an account's customer zone that its owner lets a partner read too.
import type { App } from '#core/server/app.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { hasAudience, isShownToday, type Block, type BlockRow } from '#zones/hub/shared/blocks.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import { kindLabels } from '#zones/hub/shared/tabs.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { withoutMoney } from '#zones/work-zones/shared/partner-rules.ts';
import type { Offer, OfferedPart, Share } from '../shared/partner-zone.ts';

const most = { parts: 8, body: 4000 };
/** Brackets would end the link that it is put into. */
const webAddress = (value: unknown): string => {
  const text = cut(value, 500).trim().replaceAll('(', '%28').replaceAll(')', '%29');
  return /^https?:\/\/[^\s"'<>]+$/i.test(text) ? text : '';
};
/** What would read as markup around it goes. */
const label = (text: string | undefined): string =>
  cut(text, 160)
    .replace(/[\s[\]*]+/g, ' ')
    .trim();

type Line = (row: BlockRow) => string;
const linked: Line = ({ label: name, url, note }) =>
  label(name) && webAddress(url) && `- [${label(name)}](${webAddress(url)})${phrase(' — ', cut(note, 200))}`;
const lines: { readonly [kind: string]: [line: Line, most: number] } = {
  tasks: [({ label: name, done, due }) => label(name) && `- ${done ? '(done) ' : ''}${label(name)}${phrase(' — ', cut(due, 24))}`, 40],
  docs: [linked, 40],
  links: [linked, 40],
  cases: [
    ({ label: name, headline, url }) =>
      label(name) && `- **${label(name)}**${phrase(' — ', cut(headline, 200))}${phrase(' [Read it](', webAddress(url), ')')}`,
    20,
  ],
};

export function bodyOf({ kind, body = '', rows = [] }: Block): string {
  if (kind === 'overview' || kind === 'section') return cut(body.trim(), most.body);
  const [line, count] = (Object.hasOwn(lines, kind) && lines[kind]) || [];
  return line
    ? rows
        .flatMap((row) => line(row) || [])
        .slice(0, count)
        .join('\n')
    : '';
}

/** What was written for one reader, or is hidden, is never offered. */
function offered(blocks: readonly Block[]): { key: string; block: Block; body: string }[] {
  const seen = new Set<string>();
  return blocks.flatMap((block, at) => {
    const [key, body] = [block.id || `${block.kind}-${at}`, bodyOf(block)];
    if (!isShownToday(block) || hasAudience(block) || !body || seen.has(key)) return [];
    seen.add(key);
    return { key, block, body };
  });
}
const titleOf = ({ title, kind }: Block): string => cut(title?.trim(), 120) || kindLabels[kind] || kind;

export function shareable(blocks: readonly Block[]): OfferedPart[] {
  return offered(blocks).map(({ key, block, body }) => {
    const word = kindLabels[block.kind] ?? block.kind;
    const what = Object.hasOwn(lines, block.kind) ? `${word} · ${counted(body.split('\n').length, 'line')}` : word;
    return { key, kind: block.kind, title: titleOf(block), what, money: withoutMoney(body) !== body };
  });
}

export function pick(blocks: readonly Block[], keys: readonly string[]): { key: string; title: string; body: string }[] {
  return offered(blocks)
    .filter(({ key }) => keys.includes(key))
    .slice(0, most.parts)
    .map(({ key, block, body }) => ({ key, title: titleOf(block), body }));
}

/** The account's own zone, the one that was published last. */
export function zoneOf(zones: readonly Zone[], cid: string): Zone | undefined {
  const isIt = (zone: Zone): boolean =>
    (zone.entityType || 'company') === 'company' &&
    zone.entityId === cid &&
    !zone.variant &&
    !zone.teamZone &&
    isLive(zone) &&
    !zone.archivedAt;
  return zones
    .filter((zone) => isIt(zone) && Array.isArray(zone.content?.blocks))
    .toSorted((a, b) => (b.publishedAt ?? '').localeCompare(a.publishedAt ?? ''))[0];
}

export async function offerFor({ store }: App, cids: readonly string[]): Promise<{ [cid: string]: Offer }> {
  const zones = cids.length ? await store.findAny('prospect_room', { entityId: cids }) : [];
  return Object.fromEntries(
    cids.flatMap((cid) => {
      const zone = zoneOf(zones, cid);
      const blocks = shareable(zone?.content?.blocks ?? []);
      return zone && blocks.length ? [[cid, { title: cut(zone.title || zone.content?.title, 160), blocks }]] : [];
    }),
  );
}

/** The choice without what is not offered any more, and without accounts that are not on the page. */
export function cleanShare(share: Share, offer: { [cid: string]: Offer }, cids: readonly string[]): Share {
  return Object.fromEntries(
    Object.entries(share).flatMap(([cid, keys]) => {
      const parts = (cids.includes(cid) && Object.hasOwn(offer, cid) && offer[cid]?.blocks) || [];
      const kept = [...new Set(keys)].filter((key) => parts.some((part) => part.key === key)).slice(0, most.parts);
      return kept.length ? [[cid, kept]] : [];
    }),
  );
}
