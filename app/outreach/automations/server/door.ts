import { service, type Service } from '#core/server/feature.ts';
import type { BaseRecord } from '#core/shared/records.ts';
import type { EmailTrack } from '#outreach/tracking/shared/track.ts';

/** The record that something happened to. */
export interface Subject {
  type: string;
  rec: BaseRecord;
}

/** A tracked mail whose figures changed, or the one that a reply answers; a reply to an untracked mail has an id that is not stored. */
export type EngagementRow = EmailTrack & { _isReply?: boolean; _engsim?: boolean };

/** The user's own rules. Ask with `app.maybe`; nothing here throws. */
export interface Rules {
  /** Runs or queues every rule whose trigger is `event`, such as `email.bounced`; `meta` holds what the trigger's parameters are compared with. */
  _autoEvalEvent(event: string, ent: Subject, meta?: { readonly [detail: string]: unknown }): Promise<void>;
  /** Fires the rules for opens, clicks and replies, each at most once for a row. */
  _engRulesEval(rows: readonly EngagementRow[]): Promise<void>;
}
export const rules: Service<Rules> = service('automation rules');
