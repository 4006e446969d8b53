// The mails of one person in a series: how they start, stop, come back and get new words.
import { cameBack } from '#outreach/sequences/server/door.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { Campaign, Step, Track } from '../shared/campaign.ts';
import { STEPS } from '../shared/plan.ts';
import type { Letters } from './letters.ts';
import { people, type Person } from './world.ts';

/** In what state a mail starts that is written, or brought back to be read again. */
export function startStatus({ mode }: Pick<Campaign, 'mode'>, { joined }: Pick<Track, 'joined'>): 'queued' | 'review' {
  return mode === 'auto' && !joined ? 'queued' : 'review';
}

/** Takes a mail back from the cloud; the cancellation is carried out by `flushCancel`. */
export function recall(campaign: Campaign, step: Step): void {
  if ((step.status !== 'handed' && !step.handing) || !step.cloudId) return;
  if (!campaign._cancel.includes(step.cloudId)) campaign._cancel.push(step.cloudId);
  for (const field of ['handing', 'cloudSendAt', 'handedAt'] as const) delete step[field];
}

/** A mail that the cloud holds goes back to what it was before it was handed over. One that nobody read waits for the owner who reads them now. */
export function takeBack(campaign: Campaign, track: Track, step: Step): void {
  recall(campaign, step);
  if (step.status !== 'handed') return;
  const start = startStatus(campaign, track);
  step.status = start === 'review' && step.approvedAt ? 'approved' : start;
}

/**
 * The track of a person who is on the series, or was. Who left the zone and came back has another reference there; what
 * they were sent stays sent.
 */
export function trackOf({ tracks }: Campaign, { ref, email }: Person): Track | undefined {
  if (Object.hasOwn(tracks, ref)) return tracks[ref];
  const known = Object.values(tracks).find((track) => track.email === email);
  if (!known) return undefined;
  delete tracks[known.ref];
  return (tracks[ref] = { ...known, ref, steps: known.steps.filter(({ status }) => status === 'sent') });
}

/** Names and addresses are those of the page now. Who gets another address gets the rest there: what the cloud holds for them, and what stopped when their mail came back. */
export function followReaders(campaign: Campaign, zone: Zone): void {
  for (const { ref, name, role, email } of people(zone)) {
    const track = Object.hasOwn(campaign.tracks, ref) ? campaign.tracks[ref] : undefined;
    if (!track) continue;
    if (track.email !== email) {
      for (const step of track.steps) takeBack(campaign, track, step);
      if (track.stopReason === cameBack) Object.assign(track, { status: 'active', stopReason: '' });
    }
    Object.assign(track, { name, role, email });
  }
}

export function stopTrack(campaign: Campaign, track: Track, why: string, at = ''): void {
  Object.assign(track, { status: 'stopped', stopReason: why, ...(at && { stoppedAt: at }) });
  for (const step of track.steps) takeBack(campaign, track, step);
}

/** Gives the mails new words, apart from those that went or that the owner wrote. What was approved with other words is read again. */
export function takeLetters(campaign: Campaign, track: Track, letters: Letters): void {
  const start = startStatus(campaign, track);
  for (const { key, name } of STEPS) {
    const [letter, step] = [letters[key], track.steps.find((one) => one.key === key)];
    if (!step) {
      track.steps.push({ key, name, ...letter, status: start });
      continue;
    }
    if (step.status === 'sent' || step.claim) continue;
    const isChanged = !step.edited && (step.subject !== letter.subject || step.text !== letter.text || step.html !== letter.html);
    if (isChanged) recall(campaign, step);
    if (!step.edited) Object.assign(step, letter);
    if (!['review', 'queued'].includes(step.status) && !(isChanged && ['approved', 'handed'].includes(step.status))) continue;
    step.status = start;
    delete step.approvedAt;
  }
}
