import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Lite, Store } from '#core/server/store.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import type { AiCall } from '#ai/models/shared/call.ts';
import type { Refused, Route } from '#core/shared/route.ts';
import type { AiTools } from '#ai/tools/server/door.ts';
import type { ToolInput } from '#ai/tools/shared/tool.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import type { MailBook } from '../shared/mail-book.ts';
import type { How, Outcome, Preview, Proposal, ProposedAction, Recipient, Wish } from '../shared/proposal.ts';
import type { Acted, Verb } from '../shared/queue-routes.ts';

/** Asks one of the server's own routes; a refusal is thrown with the route's sentence. */
export type Self = <Sent, Answer>(route: Route<Sent, Answer>, sent: Sent) => Promise<Exclude<Answer, Refused>>;

export interface ActionEnv {
  app: App;
  db: Store;
  self: Self;
  /** Carries out another action as a part of this one, such as `send_draft` or `create_task`. */
  run(action: ProposedAction): Promise<Outcome>;
  tools: AiTools['executeAiTool'];
}
/** Carries out the actions of one type. A failure is thrown, with a sentence that the user reads. */
export type Executor = (action: ProposedAction, proposal: Proposal, env: ActionEnv) => Promise<Outcome>;

/** A mail to file as a draft. */
export interface Letter {
  entityType: string;
  entityId: string;
  recipients: readonly Recipient[];
  subject: string;
  body: string;
  html?: string;
  relatedId?: string;
  /** Of one that answers a mail. */
  inReplyToEmailId?: string;
  inReplyTo?: string;
  references?: string;
  accountEmail?: string;
}
/** What a proposal needs to show and send a filed draft. */
export interface Filed {
  preview: Preview & { kind: 'email' };
  action: ProposedAction & { draftId: string };
}

/** What a job is given for one run. In a run for one account, its rows and its mail are that account's alone. */
export interface JobContext {
  app: App;
  /** When the run began. */
  now: number;
  queue: Pick<Proposals, 'self' | 'seen'>;
  /** Whether the user set this kind to off. */
  off(kind: string): boolean;
  /** Whether one of this kind waits on the record already: ask before writing a mail that would not be proposed. */
  waits(kind: string, entityId: string): Promise<boolean>;
  /** The named fields of a table's rows. Shared: change none. */
  rows<Field extends string>(table: Table, fields: readonly Field[]): Promise<readonly Lite<Field>[]>;
  mail(): Promise<MailBook>;
  /** Tells the run's summary what the job looked at, as in "3 running tests". */
  looked(count: number, what: string): void;
  /** For a call that concerns one item: a failure is logged and gives nothing, and the job goes on with the next. */
  attempt<Result>(what: string, work: () => Promise<Result>): Promise<Result | undefined>;
  /** Counts one AI call against the run's budget, and ends the job when that is used up. */
  spend(): void;
  /** One call of the light model; null when its answer holds no JSON. */
  json(call: Pick<AiCall, 'task' | 'system' | 'prompt'>): Promise<{ [key: string]: unknown } | null>;
  /** Whom a mail may go to, of people given by address or contact id. */
  people(items: readonly (string | Partial<Recipient>)[]): Recipient[];
  file(letter: Letter): Promise<Filed>;
  /** Has the drafting route write the mail, and files it. */
  draft(letter: Omit<Letter, 'subject' | 'body'> & { intent: string; subject?: string }): Promise<Filed>;
}

/** What happened since a proposal was made. */
export interface Look {
  app: App;
  /** The mails with those to whom its draft would go. */
  mails(): Promise<readonly IndexedMail[]>;
}

/** Looks over the book on each run. What it yields is stored at once, so a job that fails half-way loses nothing. */
export interface Job {
  name: string;
  /** The job is not asked while this kind is off; one with several kinds names none, and asks `off` itself. */
  kind?: string;
  /** It also takes part in a run for one account. */
  forAccounts?: boolean;
  propose(ctx: JobContext): AsyncIterable<Wish> | Iterable<Wish>;
  /** Whether what it found no longer holds, or the words for why: nobody is asked any more. Asked after writes: it finds all by an index. */
  isOver?(proposal: Proposal, look: Look): boolean | string | Promise<boolean>;
  /** What one still asks for when its mail alone was settled elsewhere; without an answer it ends. */
  besidesMail?(proposal: Proposal, app: App): Partial<Proposal> | undefined;
  /** The type of action that `execute` carries out; a job without one proposes actions that the queue knows. */
  actionType?: string;
  execute?: Executor;
}

/** A record of a person whose fields their mail may change, with what the model is told of each field. */
export interface FactHolder {
  type: string;
  record: AnyRecord;
  fields: { readonly [field: string]: string };
}

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    agentJobs?: readonly Job[];
    /** This feature's records of a contact, beside the contact itself. */
    factHolders?(contactId: string, app: App): Promise<FactHolder[]>;
    /** Who carries out the actions that this feature proposes, by their type. */
    proposedActions?: { readonly [type: string]: Executor };
  }
}

/** What the agents, the chat and others want done and may not do by themselves. */
export interface Proposals {
  self: Self;
  /** `qvlId` names the run that proposes. */
  propose(wish: Wish, qvlId?: string, dry?: boolean): Promise<Proposal>;
  /** Every proposal there ever was: a read of the whole table. */
  all(): Promise<Proposal[]>;
  /** Those that wait; one whose record was deleted is retired on the way. */
  pending(): Promise<Proposal[]>;
  /** Those that were approved and failed as their mail was to leave: it is still a draft. */
  unsent(): Promise<Proposal[]>;
  /** Whether a proposal with this stamp was ever stored, whatever became of it. */
  seen(stamp: string): Promise<boolean>;
  /** Whether one waits already that would do the same for the same record. */
  busy(wish: Wish): Promise<boolean>;
  /** Leaves the newest of those that would do the same; gives the number superseded. */
  collapse(): Promise<number>;
  /** Whether what it is about was settled elsewhere meanwhile. */
  isOvertaken(proposal: Proposal): Promise<boolean | string>;
  /** Ends the wait of one that events have overtaken; false when it doesn't wait any more. */
  end(id: string, reason: string): Promise<boolean>;
  /** Collapses, then ends all that waited over seven days, the rules' approvals too; gives their number. */
  expire(): Promise<number>;

  /** One act of a person on one proposal. */
  resolve(id: string, verb: Verb): Promise<Acted>;
  /** Carries a waiting proposal out, once, and records the outcome. With `auto`, only where the user's policy allows that. */
  execute(id: string, how: How): Promise<Acted>;
}
export const proposals: Service<Proposals> = service('the proposal queue');

export interface ChatGate {
  /** Null for a call that may run. Any other becomes a proposal, and this gives what the model reads in place of a result. */
  hold(
    toolName: string,
    input: ToolInput,
    entityType: string,
    entityId: string,
    chat?: { who?: string; prompt?: string },
  ): Promise<string | null>;
}
export const chatGate: Service<ChatGate> = service('the gate of the chat’s tools');
