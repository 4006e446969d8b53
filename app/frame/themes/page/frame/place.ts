import { ask } from '#core/page/ask.ts';
import { type Frame, frameWhere, type Point } from '#frame/themes/shared/frame.ts';

export interface Found extends Point {
  /** `set` by the user, guessed from the `clock`, or the server's word for where it came from. */
  source: string;
}

/** The place of the sky, found once a window. */
export let _frameWhere: Found | undefined;

export async function _frameWhereLoad({ lat, lon }: Partial<Frame> = {}): Promise<Found> {
  if (Number.isFinite(lat) && Number.isFinite(lon) && (lat || lon)) return { lat: lat as number, lon: lon as number, source: 'set' };
  if (_frameWhere) return _frameWhere;
  const answer = await ask(frameWhere, {});
  // The clock tells the longitude: it goes one degree in four minutes.
  _frameWhere = answer.ok && Number.isFinite(answer.lat) ? answer : { lat: 37, lon: -new Date().getTimezoneOffset() / 4, source: 'clock' };
  return _frameWhere;
}
