import { route, type Route } from '#core/shared/route.ts';

/** What came of a run. */
export interface PipelineOutcome {
  ok: boolean;
  dryRun: boolean;
  at: string;
  line: string;
  fieldsLine: string;
  error: string;
  /** How many entries could not be read. */
  errors: number;
  /** The company of a run that brought in one company's history alone. */
  accountId: string;
  account: string;
  notesAdded: number;
  peopleNew: number;
  dealsNew: number;
}
export interface PipelineStatus {
  ok: true;
  connected: boolean;
  running: boolean;
  dryRun: boolean;
  step: string;
  line: string;
  accountId: string;
  last: PipelineOutcome | null;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    pipelineCrmLast: PipelineOutcome;
  }
}

/** An empty token leaves the saved one in place. */
export const pipelineSave: Route<{ token?: string; appKey?: string }, { ok: true }> = route('POST', '/api/pipeline-crm/save');
export interface PipelineTested {
  ok: true;
  who: string;
  counts: { [list: string]: number | null };
  late: string[];
  overBudget: boolean;
}
export const pipelineTest: Route<object, PipelineTested> = route('POST', '/api/pipeline-crm/test');
export const pipelineStatus: Route<object, PipelineStatus> = route('GET', '/api/pipeline-crm/status');
export interface PipelineRequest {
  what?: { companies?: boolean; people?: boolean; deals?: boolean; notes?: boolean };
  dryRun?: boolean;
  /** Brings in the history of one company alone. */
  accountId?: string;
}
/** Answers at once; the status tells how it goes. */
export const pipelineImport: Route<PipelineRequest, { ok: true }> = route('POST', '/api/pipeline-crm/import');
