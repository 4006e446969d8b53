import type { ZoneEvent } from '../shared/room-inbox.ts';

/** What the news of zones asks of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** What the activity list of each zone is narrowed to. */
  _edZoneActFilt: { [zoneId: string]: string };
  _shareEnabled: boolean;
  _shareHasAny: boolean;
  /** Whether an event is housekeeping, such as a "Got it" on an update. */
  _zvWzQuiet(event: ZoneEvent): boolean;
  _zvWzSub(event: ZoneEvent): string;
  _zaVerb(event: ZoneEvent): string;
  _zvTidyAutoPoll(): unknown;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;
