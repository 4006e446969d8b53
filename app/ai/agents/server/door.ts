import { service, type Service } from '#core/server/feature.ts';
import type { Store } from '#core/server/store.ts';
import type { Refused, Route } from '#core/shared/route.ts';
import type { AiTools } from '#ai/tools/server/door.ts';
import type { ToolInput } from '#ai/tools/shared/tool.ts';
import type { How, Outcome, Proposal, ProposedAction, Wish } from '../shared/proposal.ts';
import type { Acted, Verb } from '../shared/queue-routes.ts';

/** Asks one of the server's own routes; a refusal is thrown with the route's sentence. */
export type Self = <Sent, Answer>(route: Route<Sent, Answer>, sent: Sent) => Promise<Exclude<Answer, Refused>>;

export interface ActionEnv {
  db: Store;
  self: Self;
  /** Carries out another action as a part of this one, such as `send_draft` or `create_task`. */
  run(action: ProposedAction): Promise<Outcome>;
  tools: AiTools['executeAiTool'];
}
/** Carries out the actions of one type. A failure is thrown, with a sentence that the user reads. */
export type Executor = (action: ProposedAction, proposal: Proposal, env: ActionEnv) => Promise<Outcome>;

declare module '#core/server/feature.ts' {
  interface ServerFeature {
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
  /** Whether a proposal with this stamp was ever stored, whatever became of it. */
  seen(stamp: string): Promise<boolean>;
  /** Whether one waits already that would do the same for the same record. */
  busy(wish: Wish): Promise<boolean>;
  /** Leaves the newest of those that would do the same; gives the number superseded. */
  collapse(): Promise<number>;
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
