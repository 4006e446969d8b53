// Tells the owner once when a reader's interest is worth a call.
import type { App } from '#core/server/app.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { Campaign, OpenSignal, Signal, Track } from '../shared/campaign.ts';
import type { ZoneItem } from '../shared/items.ts';
import { band, behaviour, secsOn, type Reading } from '../shared/reading.ts';
import { sectionsFor } from './world.ts';

type Made = Pick<Signal, 'kind' | 'section' | 'secs' | 'text' | 'next'>;

function signalOf(item: ZoneItem, reading: Reading, name: string): Made | undefined {
  const [depth, secs, section] = [band(item, reading), secsOn(item, reading), item.title];
  const minutes = secs >= 90 ? `${Math.round(secs / 60)} minutes` : '';
  if (item.kind === 'pricing' && !reading.quoted && !reading.quotedByOther && (depth === 'read' || depth === 'studied')) {
    const text = `${name} has been reading ${section}${minutes && ` (${minutes})`} and has not asked for a price`;
    return { kind: 'pricing', section, secs, text, next: 'Call today: offer to walk through the numbers.' };
  }
  if (depth !== 'studied') return undefined;
  const text = `${name} has spent ${minutes ? `${minutes} on` : 'real time on'} ${section}`;
  return { kind: 'studied', section, secs, text, next: `Worth a call while it is fresh: ask what they made of ${section}.` };
}

export function addSignal(campaign: Campaign, { ref, name, role }: Track, id: string, made: Made, at: string, quiet: boolean): Signal {
  return (campaign.signals[id] = { id, ref, name, role, ...made, at, done: quiet, quiet });
}

/** Adds the signals that a person's reading now earns. `quiet` records them as known, for what was read before the series began. */
export function scanSignals(campaign: Campaign, zone: Zone, track: Track, quiet: boolean, at: string): void {
  const reading = behaviour(zone, track.ref, track.name);
  const made = sectionsFor(zone, track.ref).flatMap((item) => {
    const signal = signalOf(item, reading, track.name);
    const id = `${track.ref}|${item.key}${signal?.kind === 'pricing' ? '|pricing' : ''}`;
    return signal && !Object.hasOwn(campaign.signals, id) ? addSignal(campaign, track, id, signal, at, quiet) : [];
  });
  // One thing about one person at a time.
  const weaker = made.toSorted((a, b) => Number(b.kind === 'pricing') - Number(a.kind === 'pricing') || b.secs - a.secs).slice(1);
  for (const signal of weaker) Object.assign(signal, { done: true, quiet: true });
}

export function scanCase(campaign: Campaign, zone: Zone, track: Track, quiet: boolean, at: string): void {
  const id = `${track.ref}|case`;
  if (Object.hasOwn(campaign.signals, id) || !behaviour(zone, track.ref, track.name).docs.has('business case')) return;
  const text = `${track.name} built the business case to take inside`;
  const next = 'Ask who it is going to, and offer to help with that conversation.';
  addSignal(campaign, track, id, { kind: 'case', section: 'Business case', secs: 0, text, next }, at, quiet);
}

/** The open signals of every running series, the newest first. */
export async function signals({ store }: App): Promise<OpenSignal[]> {
  const running = await store.find('zone_campaign', { status: 'active' });
  return running
    .flatMap((campaign) => {
      const open = Object.values(campaign.signals).filter(({ done }) => !done);
      const zone = open.length ? store.get('prospect_room', campaign.roomId) : null;
      if (!zone) return [];
      const { title, entityName, entityType = 'company', entityId = '' } = zone;
      const about = { roomId: zone.id, zone: (title || entityName || '').slice(0, 120), entityType, entityId };
      return open.map((signal) => ({ ...signal, ...about }));
    })
    .sort((a, b) => b.at.localeCompare(a.at));
}
