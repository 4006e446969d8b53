import type { BaseRecord } from '#core/shared/records.ts';

/** Something done or to be done: a task, a call, a meeting. */
export interface Activity extends BaseRecord {
  cardId?: string;
  entityType?: string;
  entityId?: string;
  companyId?: string;
  contactId?: string;
  contactIds?: string[];
  opportunityId?: string;
  /** The older name of `opportunityId`. */
  oppId?: string;
  activityType?: string;
  subject?: string;
  notes?: string;
  /** `open`, `done` or `cancelled`; some imports write `completed` or `closed`. */
  status?: string;
  date?: string;
  /** A day, `YYYY-MM-DD`, or a full time. */
  dueDate?: string;
  completedAt?: string;
  cancelledAt?: string;
  meetingStart?: string;
  meetingEnd?: string;
  /** The local start, `HH:MM`, as it was typed. */
  meetingTime?: string;
  assignee?: string;
  meetingUrl?: string;
  joinUrl?: string;
  attendees?: unknown;
  outcome?: string;
  transcriptId?: string;
  source?: string;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    activity: Activity;
  }
}
