/** One mail of a series: when it goes, whether it may, and how it is changed while others work on the same series. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { inDays } from '#book/records/shared/calendar-day.ts';
import { trackedSends, type SendDescription } from '#outreach/tracking/server/door.ts';
import type { Campaign, Step, Track } from '../shared/campaign.ts';
import { stepNamed } from '../shared/plan.ts';
import { change } from './world.ts';

/** Names this run of the server in what it has under way. */
export const thisRun: Service<string> = service('this run of the series');

export const hourMs = 3_600_000;
const dayMs = 24 * hourMs;
export const iso = (ms: number): string => new Date(ms).toISOString();

export interface Place {
  roomId: string;
  ref: string;
  key: string;
}

export function stepAt({ tracks }: Campaign, { ref, key }: Omit<Place, 'roomId'>): { track?: Track; step?: Step } {
  const track = Object.hasOwn(tracks, ref) ? tracks[ref] : undefined;
  const step = track?.steps.find((one) => one.key === key);
  return { ...(track && { track }), ...(step && { step }) };
}

/** Changes one mail as it stands at this moment; gives it as it was before. */
export async function changeStep(
  app: App,
  place: Place,
  edit: (step: Step, campaign: Campaign, track: Track) => unknown,
): Promise<Step | undefined> {
  let before: Step | undefined;
  await change(app, place.roomId, (campaign) => {
    const { track, step } = stepAt(campaign, place);
    if (!track || !step) return;
    before = { ...step };
    edit(step, campaign, track);
  });
  return before;
}

/**
 * When a mail goes: on its day of the series. Where the ones before went late, it keeps its distance from them, to half a day,
 * so that nobody gets in a week what was written for two.
 */
export function dueAt({ startedAt = '' }: Campaign, track: Track, { key }: Pick<Step, 'key'>): number {
  const [began, { day }] = [Date.parse(track.startedAt || startedAt) || 0, stepNamed(key)];
  const free = track.steps.flatMap((step) => {
    const went = Date.parse((step.status === 'handed' ? step.cloudSendAt : step.sentAt) ?? '');
    return step.key === key || !went ? [] : went + Math.max(1, day - stepNamed(step.key).day - 0.5) * dayMs;
  });
  return Math.max(inDays(day, began), ...free);
}

/** Whether nothing stands in the way of sending a mail: neither the owner, nor the cloud that may still hold it. */
export function canLeave({ status, _cancel }: Campaign, track: Track, { status: own, claim, handing, cloudId, skip }: Step): boolean {
  if (status !== 'active' || track.status !== 'active' || skip || claim || handing) return false;
  return (own === 'approved' || own === 'queued') && !(cloudId && _cancel.includes(cloudId));
}

export function aboutOf(app: App, roomId: string): Pick<SendDescription, 'entityType' | 'entityId'> {
  const zone = app.store.get('prospect_room', roomId);
  return { entityType: zone?.entityType || 'company', entityId: zone?.entityId ?? '' };
}

/** What the user's own mailbox does to every body; the footer's link is an opt-out only once it is tracked. */
export async function prepared(
  app: App,
  { to, html }: { to: string; html: string },
): ReturnType<ReturnType<typeof tracks>['_trackPrepare']> {
  const config = app.loadConfig();
  return tracks(app)._trackPrepare(config, tracks(app)._unsubAppend(config, html, to));
}

export const tracks = (app: App): NonNullable<(typeof trackedSends)['type']> => app.use(trackedSends);

export function went(step: Step, at: string, more: Partial<Step>): void {
  for (const field of ['claim', 'handing', 'error', 'heldWhy'] as const) delete step[field];
  Object.assign(step, { status: 'sent', sentAt: at, ...more });
}
