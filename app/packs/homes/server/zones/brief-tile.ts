import { counted } from '#core/shared/counted.ts';
import type { BriefRow } from '../door.ts';

/** A search with new matches, as the morning page lists it. */
export function briefTile({ needId, contactId, name, count, top, zone }: BriefRow): {
  title: string;
  sub: string;
  type: string;
  id: string;
} {
  const told = zone && (zone.notified ? 'on their Rudi Zadu' : 'not on their Rudi Zadu yet');
  const sub = [counted(count, 'new match', 'new matches'), top.map(({ address }) => address).join(', '), told].filter(Boolean).join(' · ');
  return { title: name, sub, ...(contactId ? { type: 'contact', id: contactId } : { type: 'buyer_need', id: needId }) };
}
