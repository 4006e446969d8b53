import type { BaseRecord } from '#core/shared/records.ts';

/** A mail waiting for its time; only the scheduled mail worker sends it. */
export interface ScheduledEmail extends BaseRecord {
  kind?: string;
  sequenceName?: string;
  stepNum?: number;
  totalSteps?: number;
  followupName?: string;
  followupId?: string;
  dueAt?: string;
  /** `handed` while the cloud relay holds it. */
  status?: string;
  subjectOverride?: string;
  sequenceId?: string;
  /** The words of a step without a template. */
  inlineSubject?: string;
  inlineBody?: string;
  /** The mail that was sent for it. */
  sendId?: string;
  /** The mail that came back and is sent again. */
  resendOfSendId?: string;
  resendReason?: string;
  contactId?: string;
  parentSendId?: string;
  processedAt?: string;
  cancelledAt?: string;
  /** The status of the contact that cancelled or held it. */
  cancelReason?: string;
  pausedAt?: string;
  pauseReason?: string;
  error?: string;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    scheduled_email: ScheduledEmail;
  }
}

/** The columns of the list, in order; `actions` holds its buttons and no stored value. */
export const scheduledEmailFields: readonly (keyof ScheduledEmail | 'actions')[] = [
  'kind',
  'sequenceName',
  'stepNum',
  'totalSteps',
  'followupName',
  'followupId',
  'dueAt',
  'status',
  'subjectOverride',
  'contactId',
  'parentSendId',
  'createdAt',
  'processedAt',
  'cancelledAt',
  'error',
  'actions',
];
