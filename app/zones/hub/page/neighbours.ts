import type { ToCome } from '#core/page/to-come.ts';
import type { ZoneEvent } from '../shared/room-inbox.ts';

/** What the news of zones asks of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  _zaVerb(event: ZoneEvent): string;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
