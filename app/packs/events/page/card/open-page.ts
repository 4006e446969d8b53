import type { Lead } from '#book/leads/shared/lead.ts';
import type { EventRoom } from '../../shared/room.ts';

/** The page of the event that is open, and its guests. */
export let _epRoom: EventRoom | null = null;
export let _epRegs: Lead[] = [];

export function showsPage(room: EventRoom | null): void {
  _epRoom = room;
}
export function guestsShown(guests: Lead[]): void {
  _epRegs = guests;
}
