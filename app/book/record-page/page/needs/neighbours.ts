import type { ToCome } from '#core/page/to-come.ts';

/** What Needs doing calls of briefs and walkthroughs. Each may be absent. */
interface Neighbours {
  _zvOpenMeetingPrep(meeting: { meetingId: string; title: string; when: string; type?: string; id?: string; name?: string }): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
