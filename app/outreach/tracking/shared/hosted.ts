/** What the app and the hosted services for tracking and system mail say to one another. */
import { address, cloudPaths } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { MailPurpose } from '#mail/mailbox/shared/outgoing.ts';
import type { Figures } from './track.ts';

export const unsubscribePage = '/unsubscribe.html';

/** The service for clicks that stands beside one for pixels; empty when the address doesn't tell. */
export function clicksBeside(pixel: string): string {
  const named = [
    pixel.replace(/\/px(?=\?|$)/i, '/cl'),
    pixel.replace('//px-', '//cl-'),
    pixel.replace(cloudPaths.trackPixelBase, cloudPaths.trackClickBase),
  ];
  return named.find((base) => base !== pixel) ?? '';
}

/** Where tracked links lead; empty when the settings name no such service. */
export function _trackClickBase(config: Config): string {
  return address(config, 'trackClickBase') || clicksBeside(address(config, 'trackPixelBase'));
}

export function isTracking(config: Config): boolean {
  return config.trackOpens !== false && Boolean(address(config, 'trackPixelBase') && _trackClickBase(config));
}

/** Registers the key that signs an install's links, and asks for the figures that changed after `since`. */
export interface TrackingPull {
  /** Proves the tracking id, which is its hash. */
  secret: string;
  key: string;
  since: number;
}
export interface PulledFigures {
  ok: true;
  figures: { [token: string]: Figures };
  /** The `since` of the next pull, which should follow at once when there is `more`. */
  cursor: number;
  more: boolean;
}

/** A calendar file or a table that goes with a mail. */
export interface MailFile {
  name: string;
  mime: 'text/calendar' | 'text/csv';
  text: string;
}
export interface RelayedMail {
  to: string;
  subject: string;
  html?: string;
  text?: string;
  fromName?: string;
  fromEmail?: string;
  /** One address, or several between commas. */
  replyTo?: string;
  /** `system` when absent; in `event` mail the sender's name stands alone. */
  kind?: string;
  /** At most four pictures, which the HTML shows through `cid:`. */
  attachments?: { cid: string; mime: string; b64: string }[];
  /** At most two. */
  files?: MailFile[];
  /** Only `List-Unsubscribe` and `List-Unsubscribe-Post` are passed on. */
  headers?: { [name: string]: string };
}

export interface SystemMail extends RelayedMail {
  purpose: MailPurpose;
}

/** A mail that the cloud sends at its time, also while this computer is off. */
export interface QueuedMail extends RelayedMail {
  /** Letters, digits, `_` and `-`, at most 80. Under one id a mail goes once; while it waits, the same id puts another in its place. */
  id: string;
  /** In milliseconds. */
  sendAt: number;
}
export interface QueueResult {
  ok: boolean;
  /** `already sent` for an id under which one has gone. */
  error?: string;
  sentAt?: number;
  messageId?: string;
  /** It was not sent at once, and goes from the queue. */
  waits?: boolean;
}
/** What became of a mail that was handed over. */
export interface QueueFate {
  id: string;
  /** `unknown` for an id that the queue does not hold. */
  status: 'waiting' | 'sending' | 'sent' | 'failed' | 'cancelled' | 'unknown';
  sentAt?: number;
  messageId?: string;
  error?: string;
  /** The service stopped while it sent this one, which is not sent again. */
  mayHaveGone?: boolean;
}
/** The operations of the events service's queue, by their path after `eventsBase`: what is sent, and what is answered. */
export interface QueueOperations {
  '/seqQueue': [{ items: QueuedMail[] }, { results: QueueResult[] }];
  /** The same, at once: answered when each has gone. Ids that the queue holds or has sent go no second time. */
  '/seqSend': [{ items: QueuedMail[] }, { results: QueueResult[] }];
  '/seqFate': [{ ids: string[] }, { items: QueueFate[] }];
  /** Takes back those that have not gone, and tells what became of each. With `final` their ids are never taken again. */
  '/seqCancel': [{ ids: string[]; final?: boolean }, { items: QueueFate[] }];
}

/** A bounce or an automatic reply that reached the relay in place of the user. */
export interface RelayReport {
  to: string;
  reason?: string;
  status?: string;
  code?: string;
  auto?: boolean;
  subject?: string;
  at?: string | number;
}

/**
 * Tries a host before it is saved: one that serves no pixel or no redirect would end all tracking without a word. The
 * answer is where its links lead, which is saved with it.
 */
export const trackHostCheck: Route<{ base: string }, { ok: true; clicks: string }> = route('POST', '/api/tracking/host-check');
