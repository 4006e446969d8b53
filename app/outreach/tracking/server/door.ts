import { service, type Service } from '#core/server/feature.ts';
import type { Config } from '#core/shared/config.ts';
import type { SendAbout, Tracked } from '#mail/mailbox/shared/outgoing.ts';

export interface SendDescription extends SendAbout {
  to: string | readonly string[];
  subject: string;
  via: string;
  accountEmail?: string | undefined;
}

/**
 * For mail that leaves by another way than the user's own mailbox, which does all this itself. The order is footer,
 * preparation, sending, record: the footer's link is an opt-out only once it is tracked.
 */
export interface TrackedSends {
  _unsubAppend(config: Config, html: string, to: string | readonly string[]): string;
  /** `trk` is null where the mail goes untracked. */
  _trackPrepare(config: Config, html: string): Promise<{ html: string; trk: Tracked | null }>;
  /** Never fails: the mail has gone. */
  _trackRecordSend(trk: Tracked | null | undefined, info: SendDescription): Promise<void>;
}
export const trackedSends: Service<TrackedSends> = service('tracked sends');
