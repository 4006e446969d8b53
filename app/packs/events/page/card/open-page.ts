import { on } from '#core/page/handlers.ts';
import { rememberTyped } from '#core/page/typed-lines.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import type { EventRoom } from '../../shared/room.ts';
import { whenLine } from '../../shared/when-line.ts';

export const isEventType = (type: string): boolean =>
  /^(?:marketing_)?event$/.test(type) || on._edtDef(type)?.capabilities?.includes('event') === true;

/** The page of the event that is open, and its guests. */
export let _epRoom: EventRoom | null = null;
export let _epRegs: Lead[] = [];
/** The guests who don't know yet that it moved or is called off. */
export let untoldGuests: Lead[] = [];

export function showsPage(room: EventRoom | null, guests: readonly Lead[]): void {
  _epRoom = room;
  const since = room?.guestsBehindAt;
  untoldGuests = since ? guests.filter(({ registeredAt = '' }) => registeredAt <= since) : [];
}
/** The day and the place that they go by. */
export function toldOf(when: string): string {
  const registered = untoldGuests.some(({ registeredAt }) => registeredAt);
  return `They ${registered ? 'registered for' : 'were asked to come on'} ${whenLine(when)}.`;
}
export function guestsShown(guests: Lead[]): void {
  _epRegs = guests;
}

/** Draws the event's page after a press on one of its cards. What is typed or ticked stays, also what is typed meanwhile. */
export async function drawAgain(draw: () => unknown = () => on._entityDetailRefresh()): Promise<void> {
  const { id, mountEl: page } = on._entityDetailState ?? {};
  if (!page) return void (await draw());
  const noted = [rememberTyped(page)];
  const note = (): unknown => noted.unshift(rememberTyped(page));
  page.addEventListener('input', note);
  await draw();
  page.removeEventListener('input', note);
  if (on._entityDetailState?.id === id) for (const typeAgain of noted) typeAgain();
}

/** The same, once the event itself was changed. */
export async function readAgain(): Promise<void> {
  await drawAgain(() => on._entityReloadRecord());
}
