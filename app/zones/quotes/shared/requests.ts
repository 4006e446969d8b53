// Which readers wait for a price.
import { counted } from '#core/shared/counted.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import type { AccountBrief } from '#day/briefs/shared/account-brief.ts';
import { viewerOf as viewerAt, type Act } from '#zones/hub/shared/acts.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import { isQuoteOpen } from '#zones/hub/shared/engagement.ts';
import type { Viewer } from '#zones/hub/shared/payload.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { pricingBlock } from './rows.ts';
import type { PricingRequest } from './routes.ts';

export { OPEN_DAYS } from '#zones/hub/shared/engagement.ts';

const mostFields = 40;
const mostTold = 3;
const [minute, hour, day] = [60_000, 3_600_000, 86_400_000];
const plain = (name: string = ''): string => cut(name.trim().toLowerCase(), 120);

/** All that the audience of a section may call a reader. */
export function idsOf({ content }: Pick<Zone, 'content'>, ref: string = ''): string[] {
  return [viewerAt({ content }, ref)?.id, ref].flatMap((id) => id || []);
}

/** The reader behind an act: the one of its personal link, else the only one of its name. */
export function viewerOf({ content }: Pick<Zone, 'content'>, act: Pick<Act, 'ref' | 'name'>): (Viewer & { ref?: string }) | undefined {
  const known = viewerAt({ content }, act.ref);
  if (known) return { ...known, ref: act.ref };
  const named = Object.entries(content?.viewers ?? {}).filter(([, one]) => plain(act.name) && plain(one?.name) === plain(act.name));
  return named.length === 1 ? { ...named[0]![1], ref: named[0]![0] } : undefined;
}

function requestOf(zone: Zone, act: Act): PricingRequest {
  const { id, title, entityName, entityType, entityId, url, content } = zone;
  const viewer = viewerOf(zone, act);
  const pricing = pricingBlock(content?.blocks, idsOf(zone, viewer?.ref));
  const fields = Object.entries(act.fields ?? {}).slice(0, mostFields);
  return {
    roomId: cut(id, 60),
    at: cut(act.at, 30),
    name: cut(act.name || viewer?.name || 'Someone', 90),
    email: cut(viewer?.email?.toLowerCase(), 120),
    ref: cut(viewer?.ref ?? act.ref, 24),
    account: cut(entityName || title || 'the account', 120),
    title: cut(title || entityName || 'their zone', 160),
    entityType: cut(entityType || 'company', 24),
    entityId: cut(entityId, 60),
    url: cut(url, 400),
    oppId: cut(pricing?.['oppId'], 60),
    hasPricing: pricing !== undefined,
    fields: Object.fromEntries(fields.map(([label, value]) => [cut(label, 120), cut(value, 300)])),
  };
}

/** The pricing requests that wait for the seller, the newest first. */
export function requests(zones: readonly Zone[], now: number): PricingRequest[] {
  const open = zones
    .filter(isLive)
    .flatMap((zone) => (zone.activity ?? []).filter((act) => act && isQuoteOpen(act, zone, now)).map((act) => requestOf(zone, act)));
  return open.sort((a, b) => (a.at < b.at ? 1 : a.at > b.at ? -1 : 0));
}

/** How long ago a time is, in words. */
export function ago(at: string, now: number): string {
  const passed = now - Date.parse(at);
  if (!(passed >= minute)) return 'just now';
  const [size, unit] = passed < hour ? ([minute, 'minute'] as const) : passed < day ? ([hour, 'hour'] as const) : ([day, 'day'] as const);
  return `${counted(Math.floor(passed / size), unit)} ago`;
}

/** Names the day: a sentence that changes by the hour would be a new brief each time. */
export function briefLead({ name, at }: Pick<PricingRequest, 'name' | 'at'>): string {
  const day = new Date(at).toLocaleDateString('en-US', { month: 'long', day: 'numeric' });
  return `${name} asked for pricing in their zone on ${day}, and waits for an answer.`;
}

/** The paragraph that tells the model which writes an account's brief of the open requests; empty without any. */
export function briefBlock(open: readonly PricingRequest[], now: number): string {
  if (!open.length) return '';
  const told = open
    .slice(0, mostTold)
    .map(
      ({ name, at, fields }) =>
        `- ${cut(name, 90)} pressed Request a quote in their zone on ${_cfDayOf(at)} (${ago(at, now)}), sending ${Object.keys(fields).length} pricing numbers. NOT ANSWERED.`,
    );
  return [
    'PRICING REQUEST OPEN (from the database -- a buyer asked what it costs and nobody has answered):',
    ...told,
    'This is the most urgent thing on the account: the summary says so first, and the next step is to price it and send it back. Do not describe pricing as merely "submitted" or "under review" while this is open.',
    '',
    '',
  ].join('\n');
}

/** Puts a sentence about the newest open request at the head of a brief, in place; true when its summary changed. */
export function briefStamp(
  brief: Pick<AccountBrief, 'summary' | 'quoteLead'> | null | undefined,
  open: readonly PricingRequest[],
): boolean {
  if (!brief) return false;
  const before = brief.summary ?? '';
  const old = brief.quoteLead;
  const rest =
    old && before.includes(old)
      ? before
          .replace(old, () => '')
          .trimStart()
          .replace(/\s{2,}/g, ' ')
      : before;
  const [newest] = open;
  if (newest) brief.quoteLead = briefLead(newest);
  else delete brief.quoteLead;
  const summary = [brief.quoteLead, rest].filter(Boolean).join(' ');
  if (summary === before) return false;
  brief.summary = summary;
  return true;
}
