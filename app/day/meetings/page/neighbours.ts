import type { ToCome } from '#core/page/to-come.ts';

/** What a meeting's row calls of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** The walkthrough that does what follows a meeting. */
  _zvOpenAfterMeeting(activityId: string): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
