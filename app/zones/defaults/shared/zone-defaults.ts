// What holds for every zone, chosen once. A zone follows at its next update.
import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Document } from '#book/documents/shared/document.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';

export const T = 'zone_defaults';
export const ID = 'zd_main';
export const mostResources = 24;
const mostPrompts = 60;

export interface Defaults {
  /** The organization's resources on every zone's Documents, those that every chat may answer from, and those of both that partners get. */
  show: string[];
  ask: string[];
  partners: string[];
  /** The prompts whose results no zone shows, and those that no partner sees. */
  promptsOff: string[];
  promptsTeam: string[];
}
export interface StoredDefaults extends BaseRecord, Partial<Defaults> {}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    zone_defaults: StoredDefaults;
  }
}
/** A Work Zone, as far as it tells whose page it is. */
export interface Audience {
  lens?: string;
  partnerId?: string;
}
type Stored = Partial<Defaults> | null | undefined;

const tidy = (text: unknown, most = 120): string =>
  String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, most);
const lower = (text: string): string => text.toLowerCase();
const isPartners = (zone?: Audience): boolean => zone?.lens === 'partner' || Boolean(zone?.partnerId);

function cleanList(list: unknown, most: number): string[] {
  return Array.isArray(list) ? [...new Set(list.map((entry) => tidy(entry)).filter(Boolean))].slice(0, most) : [];
}

export function clean(rec: Stored): Defaults {
  const [show, ask] = [cleanList(rec?.show, mostResources), cleanList(rec?.ask, mostResources)];
  const promptsOff = cleanList(rec?.promptsOff, mostPrompts);
  const off = promptsOff.map(lower);
  return {
    show,
    ask,
    partners: cleanList(rec?.partners, mostResources).filter((id) => show.includes(id) || ask.includes(id)),
    promptsOff,
    promptsTeam: cleanList(rec?.promptsTeam, mostPrompts).filter((name) => !off.includes(lower(name))),
  };
}

/** A document on the organization's shelf that is no mail. */
export function isOrg({ id, entityType, mimeType, kind, filename, name }: Partial<Document> & { kind?: string }): boolean {
  const isMail = /^message\//i.test(mimeType || kind || '') || /\.eml$/i.test(filename || name || '');
  return Boolean(id) && entityType === 'org_resource' && !isMail;
}

/** The resources that reach a zone's chat (`ask`) or its Documents. */
export function applies(rec: Stored, which: string, zone?: Audience): string[] {
  const { show, ask, partners } = clean(rec);
  return (which === 'ask' ? ask : show).filter((id) => !isPartners(zone) || partners.includes(id));
}

/** In lower case. */
export function hiddenPrompts(rec: Stored, zone?: Audience): string[] {
  const { promptsOff, promptsTeam } = clean(rec);
  return [...promptsOff, ...(isPartners(zone) ? promptsTeam : [])].map(lower);
}

/** A published page keeps a section's title, and not its team mark. */
const isSummaries = ({ team, title }: Block): boolean => team === 'ai' || lower(tidy(title, 40)) === 'ai summaries';

/** The AI summaries without the results of these prompts, nothing when none is left; any other block as it is. */
export function hidePrompts(block: Block | undefined, hidden: readonly string[]): Block | undefined {
  if (!block || !isSummaries(block) || !Array.isArray(block.log)) return block;
  const removed = block.log.flatMap(({ items = [] }) => items.map(({ t }) => tidy(t))).filter((name) => hidden.includes(lower(name)));
  if (!removed.length) return block;
  const log = block.log
    .map((day) => ({ ...day, items: (day.items ?? []).filter(({ t }) => !removed.includes(tidy(t))) }))
    .filter(({ items }) => items.length);
  const segments = (block.body ?? '')
    .split(/\n(?=- \*\*)/)
    .filter((segment) => !removed.some((name) => segment.startsWith(`- **${name}**`)));
  return log.length ? { ...block, log, body: segments.join('\n') } : undefined;
}

/** The prompts whose results a page shows. Calls and meetings stand among them under their own titles. */
export function promptNames(content: ZonePayload | undefined): string[] {
  const days = (content?.blocks ?? []).filter(isSummaries).flatMap(({ log = [] }) => log);
  const results = days.flatMap(({ items = [] }) => items).filter(({ k }) => k !== 'call' && k !== 'meeting');
  return cleanList(
    results.map(({ t }) => t),
    Infinity,
  );
}

export interface DefaultsState {
  ok: true;
  defaults: Defaults;
  resources: { id: string; name: string; group: string }[];
  prompts: string[];
  /** There are live zones, which take a change at their next update. */
  live: boolean;
}
export const readDefaults: Route<object, DefaultsState> = route('GET', '/api/zone-defaults');
export const saveDefaults: Route<Partial<Defaults>, DefaultsState> = route('POST', '/api/zone-defaults');
