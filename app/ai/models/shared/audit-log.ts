import { route, type Route } from '#core/shared/route.ts';

/** One thing that an AI did: an action on a record, or a call of a model. */
export interface AiAuditLine {
  id: string;
  timestamp: string;
  /** Where it came from. */
  chatType: string;
  /** What was asked; for a model call, the task. */
  userQuery: string;
  actionType: string;
  entityType: string;
  entityId: string;
  entityLabel: string;
  details: Partial<ModelCall> & { [particular: string]: unknown };
}

/** The details of a line whose `actionType` is `model_call`. */
export interface ModelCall {
  provider: string;
  feature: string;
  featureAt: string;
  model: string;
  host: string;
  local: boolean;
  leftTheMachine: boolean;
  promptChars: number;
  toolsCalled: number;
  /** The distinct names, with commas between. */
  toolNames: string;
  actionsProduced: number;
  turns: number;
  hitTurnCap: boolean;
  why: string;
  truncated: boolean;
  budget: number;
  charsBefore: number;
  cut: number;
  promptCut: number;
  spilled: boolean;
  /** How many tools were offered. */
  tools: number;
  ok: boolean;
  error: string;
  ms: number;
}

/** The mark of what an agent sets off: the log names it for each call of a model that another feature makes for it. */
export const agentMark = (job: string): string => `agents: ${job}`;

/** What is read of the log: the calls that left this computer, or what the AI did to records. */
export type AuditPart = 'left' | 'actions';

/** The newest first. */
export const aiAuditLog: Route<{ limit?: number; only?: AuditPart }, { ok: true; entries: AiAuditLine[] }> = route(
  'GET',
  '/api/ai/audit-log',
);
