import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { AnyRecord, BaseRecord } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Approval } from '#ai/agents/shared/proposal.ts';
import type { EmailTrack } from '#outreach/tracking/shared/track.ts';
import type { Behaviour, Settled, Swept } from '../shared/routes.ts';
import type { Action, Details, Rule } from '../shared/rule.ts';

/** The record that something happened to. */
export interface Subject {
  type: string;
  rec: BaseRecord;
}

/** A tracked mail whose figures changed, or the one that a reply answers; a reply to an untracked mail has an id that is not stored. */
export type EngagementRow = EmailTrack & { _isReply?: boolean; _engsim?: boolean; /** The mail that the reply is. */ _replyId?: string };

/** The user's own rules. Nothing here throws. */
export interface Rules {
  /**
   * Runs or queues every rule whose trigger is `event`, such as `email.bounced`. `meta` holds what the trigger's parameters are
   * compared with (see `triggerMatches`); a zone's event names who acted by `contactId` or `email`, and news bring their `count` and the search as `q`.
   */
  _autoEvalEvent(event: string, ent: Subject, meta?: Details): Promise<void>;
  /** Fires the rules for opens, clicks and replies, each at most once for a row. */
  _engRulesEval(rows: readonly EngagementRow[]): Promise<void>;
}
export const rules: Service<Rules> = service('automation rules');

/** Puts the rules that every install begins with into their table, unless they were there once. */
export const firstRules: Service<() => Promise<void>> = service('the first automation rules');

/** How the engagement rules judge a tracked mail, for who wants to know what they would have done. */
export interface EngagementJudge {
  matches(rule: Rule, row: EngagementRow): boolean;
  /** The recipient, where they are on file. */
  personOf(row: EngagementRow): Promise<Subject | null>;
  /** Whether the rule may fire for them: their type, source and score, and that they may be written to. */
  allows(rule: Rule, person: Subject | null): Promise<boolean>;
  /** Why somebody never counts; made once for a pass over many mails. */
  guard(): (row: EngagementRow, person: Subject | null) => Promise<NotProspect | null>;
}
export const engagementJudge: Service<EngagementJudge> = service('the judge of engagement');

/** One action's turn, with the record as it is stored at that moment. */
export interface Firing {
  app: App;
  rule: Rule;
  event: string;
  details: Details;
  type: string;
  rec: AnyRecord;
}
/** Why an action had nothing to do. */
export interface Idle {
  idle: string;
}
/** Gives one line on what it did, or on why there was nothing to do. A failure is thrown, with a sentence. */
export type RuleAction = (action: Action, firing: Firing) => string | Idle | Promise<string | Idle>;

/** Why somebody's opens and clicks are no sign of interest. */
export interface NotProspect {
  why: string;
  label: string;
}

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** What rules can do, by the action's type, such as `share_zone`. */
    ruleActions?: { readonly [type: string]: RuleAction };
    /** Tells of a tracked mail that it went to one of the user's own side, such as the host of an event. */
    notProspect?(row: EmailTrack, person: Subject | null, app: App): NotProspect | null | Promise<NotProspect | null>;
    /** What this feature does by itself, for the list on the Automations page. */
    behaviours?(app: App): Behaviour[];
  }
}

/** Rules with the action `find_duplicates`. Whoever provides this also runs them on their clock. */
export interface DuplicateSweeps {
  run(rule: Rule, options: { dry: boolean }): Promise<Swept>;
  /** Merges the records of a waiting row, or remembers that they are different. The caller settles the row. */
  approvePending(proposal: Approval, approve: boolean): Promise<Settled | Refused>;
}
export const duplicateSweeps: Service<DuplicateSweeps> = service('sweeps for duplicates');

export { needContact, whyInVain } from './whom.ts';
