import { route, type Route } from '#core/shared/route.ts';

/**
 * The app's tools that an outside assistant does not get. The chat holds them for the user's yes, which nobody could give
 * here: they send to other people, or would get past the switch for automations.
 */
export const NOT_OFFERED: ReadonlySet<string> = new Set([
  'make_card',
  'run_automation',
  'create_automation',
  'update_automation',
  'resolve_approval',
  'enroll_in_sequence',
  'share_record',
  'send_to_shared',
  'submit_support_ticket',
]);

/** Runs one of the app's own tools for an outside assistant. */
export const callAppTool: Route<{ name: string; input?: Record<string, unknown> }, { ok: true; result: string; failed?: boolean }> = route(
  'POST',
  '/api/mcp/call',
);
/** Has the AI's log tell what one of the connector's own tools did, in the words that the assistant reads. */
export const toolDone: Route<{ name: string; said: string }, { ok: true }> = route('POST', '/api/mcp/done');
/** The names of the connector's own tools whose routes this app answers. */
export const usableTools: Route<object, { ok: true; names: string[] }> = route('GET', '/api/mcp/usable');

export interface DryRun {
  ok: true;
  /** Of a rule that goes over the whole book. */
  sweep?: boolean;
  count?: number;
  wouldMerge?: unknown[];
  wouldAsk?: unknown[];
  askFirst?: boolean;
  /** Of any other: the record that it was tried on. */
  sample?: { who: string; type: string };
  wouldRun?: boolean;
  actions?: string[];
  gates?: { label: string; pass: boolean }[];
  sampleNote?: string;
  note?: string;
}
/** A dry run changes nothing and needs no switch, though its address is that of the changes to automations. */
export const dryRunAutomation: Route<{ id: string }, DryRun> = route('POST', '/api/mcp/dry-run');
export const testAutomation: Route<{ op: 'test'; id: string }, DryRun> = route('POST', '/api/automations');
