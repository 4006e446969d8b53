/** The ways in from other pages. */
import { on } from '#core/page/handlers.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import type { AutoOptions } from './automations/walk.ts';
import type { PrepOptions } from './meetings/prep-state.ts';

/** A walkthrough stands on the start page: what lies over the page goes first. */
async function openFrom(key: string, options: object): Promise<void> {
  try {
    on._ddCloseModal();
    await on._zvsWizOpen(key, options);
  } catch (error) {
    console.error(`[${key}] open:`, error);
  }
}

export function _zvOpenAutoWizard(options: AutoOptions = {}): Promise<void> {
  return openFrom('automations', options);
}

export function _zvOpenMeetingPrep(options: PrepOptions = {}): Promise<void> {
  return openFrom('meeting_prep', options);
}

export function _zvOpenAfterMeeting(given: string | { activityId?: string } = {}): Promise<void> {
  return openFrom('after_meeting', typeof given === 'string' ? { activityId: given } : given);
}

export function _zvOpenCompWizard(options: { type?: string; id?: string } = {}): Promise<void> {
  return openFrom('competitors', options);
}

/** The prep that a task reminds of: that of its meeting, else "Prep: Harlow" opens the newest of its record. */
export async function _zvOpenPrepTask(task?: Partial<Activity>): Promise<void> {
  if (!task) return;
  const { entityType, entityId, companyId, contactId, subject = '', meetingStart, source, sourceMeetingId } = task;
  const [type, id] = entityType && entityId ? [entityType, entityId] : companyId ? ['company', companyId] : ['contact', contactId];
  const title = subject.replace(/^\s*prep(?:are)?\b\s*(?:for\b)?\s*:?\s*/i, '').trim();
  // A task that came out of a meeting names that one, which is over.
  const meetingId = source === 'meeting_prep' ? sourceMeetingId : undefined;
  await _zvOpenMeetingPrep({ type, id, title, when: meetingStart, meetingId });
}
