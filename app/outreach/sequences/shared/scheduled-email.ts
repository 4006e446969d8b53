import type { BaseRecord } from '#core/shared/records.ts';
import type { Tracked } from '#mail/mailbox/shared/outgoing.ts';

/**
 * `processing` while the worker is sending it, `handed` while the cloud relay holds it, `stopped` for a text whose
 * recipient answered STOP. The worker takes up `pending` rows alone.
 */
export type QueueStatus = 'pending' | 'paused' | 'processing' | 'handed' | 'sent' | 'error' | 'cancelled' | 'stopped';

/** What the worker notes before it sends, so that a send that was cut short can be told from one that never began. */
export interface Claim {
  at: string;
  to?: string;
  subject?: string;
  messageId?: string;
  /** The message's last byte was about to leave. */
  leaving?: boolean;
  tracked?: Tracked | undefined;
}

export const cutShort: string = 'Sending was cut short just as this message was leaving. It has probably arrived, so it is not sent again.';

export const beforeRestore: string = 'Was due before a backup was put back, so it has probably gone out';

export const leftToCopy: string = 'Left to another computer that has a copy of this book';

export const longForgotten: string = 'Over a month late';
export const behindForgotten: string = 'Waits for the step before it';

/** A message waiting for its time; only the scheduled mail worker sends it. */
export interface ScheduledEmail extends BaseRecord {
  /** The row holds no address: the contact's is read when it fires. */
  contactId?: string;
  /** `event_notice`, `matches` or `home_value`; absent on sequence steps and follow-ups. */
  kind?: string;
  /** Absent for a mail. */
  channel?: 'text' | 'linkedin' | undefined;
  status?: QueueStatus | (string & {});
  dueAt?: string;
  /** An older copy of the due time. */
  sendAt?: string;

  sequenceId?: string;
  sequenceName?: string;
  stepNum?: number | undefined;
  totalSteps?: number | undefined;
  /** The event that a notice is about; a step has it from its sequence. */
  eventId?: string | undefined;
  /** The notice brings the guest's calendar up to date. */
  changesCalendar?: boolean | undefined;
  /** Its calendar file, where the event is deleted by the time it leaves. */
  calendarText?: string | undefined;
  /** Dates the step from its sequence's event. */
  anchor?: string | undefined;
  /** The mailbox to send from, in place of the sequence's own. */
  fromAccount?: string | undefined;
  /** The same on all rows of one run of a sequence. */
  enrolledAt?: string | undefined;

  followupId?: string | undefined;
  followupName?: string | undefined;
  subjectOverride?: string | undefined;
  /** The words of a row without a template. */
  inlineSubject?: string | undefined;
  inlineBody?: string | undefined;
  /** The received mail that it answers. */
  inReplyTo?: string | undefined;
  references?: string | undefined;
  /** The two inline texts as they were written, on event notices and on mails with homes. */
  subject?: string;
  body?: string;
  textBody?: string | undefined;
  liKind?: 'connect' | 'message' | undefined;
  matchListingIds?: string[];
  /** The home whose value it tells. */
  propertyId?: string;
  /** The earlier send that this one follows. */
  parentSendId?: string;
  /** The A/B test that it goes out under, and its arm. */
  ab?: string | undefined;
  arm?: string | undefined;

  claim?: Claim | undefined;
  /** By this the sharing service knows that the row was given to this computer. */
  turn?: string;
  /** It was given to another one. Should the user resume it all the same, it goes. */
  isOthers?: boolean;
  /** What cancelled or held it while it was being sent: it holds should the message not have gone. */
  ifUnsent?: Partial<ScheduledEmail> | undefined;
  processedAt?: string | undefined;
  sentAt?: string | undefined;
  /** The mail that was sent for it. */
  sendId?: string | undefined;
  /** The draft that was written because no mailbox could send, within the working folder. */
  emlPath?: string | undefined;
  /** The task that a LinkedIn step became. */
  taskId?: string;
  /** Why it failed; on a pending row, why it is tried again. */
  error?: string | undefined;
  pausedAt?: string | undefined;
  pauseReason?: string | undefined;
  cancelledAt?: string;
  cancelReason?: string;
  /** Moved past the person's absence. */
  oooShifted?: boolean;
  /** The user gave it a later time, which an edit of its sequence leaves as it is. */
  putOff?: boolean | undefined;
  /** The mail that came back and is sent again. */
  resendOfSendId?: string;
  resendReason?: string;
  /** The mail whose files go with it. */
  filesOfSendId?: string | undefined;

  handedAt?: string;
  cloudSendAt?: string;
  /** The cloud would not send it: this computer does, and never hands it over again. */
  takenBack?: boolean;
  /** The template of an invite before it was swapped for the waiting list's. */
  waitlistFrom?: string;
  waitlistVariant?: boolean;
  /** The due time before it was moved onto the event's own time zone. */
  dueAtWas?: string;
  zoneFixedAt?: string;
  /** Left out of an event's invite statistics. */
  invHidden?: boolean;
}

/** The statuses of what has yet to go out from this computer. */
export const activeStatuses: readonly QueueStatus[] = ['pending', 'paused'];

export function hasStatus({ status }: Pick<ScheduledEmail, 'status'>, statuses: readonly QueueStatus[]): boolean {
  return statuses.some((one) => one === status);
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

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** `relay`: the mail of events leaves through the relay, and not from the user's own mailbox. */
    eventSendVia: string;
  }
}

declare module '#mail/mailbox/shared/message.ts' {
  interface EmailSend {
    /** The A/B test that it went out under, and its arm. */
    ab?: string | undefined;
    arm?: string | undefined;
    /** When the cloud's queue will send it. */
    cloudSendAt?: string;
  }
}
