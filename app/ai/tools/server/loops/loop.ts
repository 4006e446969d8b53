import type { App } from '#core/server/app.ts';
import { chatGate } from '#ai/agents/server/door.ts';
import { aiAudit, providers, type CallReport, type Destination } from '#ai/models/server/door.ts';
import { _clampAiRequest, inputChars } from '#ai/models/shared/clamp.ts';
import { _aiTruncWarning } from '#ai/models/shared/routing.ts';
import {
  type AiAction,
  type LoopAnswer,
  noResponse,
  type PlaceOffer,
  type ToolAnswer,
  type ToolDefinition,
  type ToolInput,
} from '../../shared/tool.ts';
import { aiTools, type ToolTurn } from '../door.ts';
import { phrase } from '#core/shared/phrase.ts';
import { cellText } from '#book/records/shared/cell-value.ts';
import { inOneWord } from '../tools/field-rules.ts';
import { inputIn, type Call, type Dialect, type Message } from './dialects.ts';

const turnCap = 8;
const leastBudget = 8000;

/** A turn with all that was left open decided. */
export interface Run extends ToolTurn {
  tools: readonly ToolDefinition[];
  /** Offered after `tools`: those of the connected servers. */
  extraTools?: readonly ToolDefinition[];
  maxTokens: number;
}

interface Stopped {
  ok: false;
  error: string;
  actions: AiAction[];
  status?: never;
  tooLarge?: never;
  refused?: never;
}

/** What `work` gives, unless the user stops the turn before. */
export async function unlessStopped<Outcome>(signal: AbortSignal | undefined, work: () => Promise<Outcome>): Promise<Outcome | Stopped> {
  const stopped: Stopped = { ok: false, error: 'Stopped.', actions: [] };
  if (!signal) return work();
  if (signal.aborted) return stopped;
  const { promise, resolve } = Promise.withResolvers<Stopped>();
  const stop = (): void => resolve(stopped);
  signal.addEventListener('abort', stop);
  return Promise.race([promise, work()]).finally(() => signal.removeEventListener('abort', stop));
}

/** A model that has called tools may end with a bare "ok": then what the tools did is the answer. */
export function _degenerateReplyFix(text: string, toolSummaries: readonly string[]): string {
  const said = text.trim();
  const isDegenerate = /^(|\(no response\)|(true|false|ok|okay|done|success|completed|null|undefined)[.!]?)$/i.test(said);
  return isDegenerate && toolSummaries.length ? toolSummaries.join('\n') : said || noResponse;
}

/** One line of the audit log for a whole run. */
export function _agentLog(app: App, to: Destination, report: CallReport & { picked?: readonly string[]; since: number }): void {
  const { picked = [], since, ...rest } = report;
  const { provider, model, managed, why, spilled } = to;
  const names = picked.filter(Boolean);
  const called = { toolsCalled: names.length, toolNames: [...new Set(names)].slice(0, 24).join(',') };
  app.use(aiAudit)._aiEgressLog(app.loadConfig(), {
    task: 'agent',
    feature: 'tool loop',
    provider,
    model,
    managed,
    why,
    spilled,
    ...called,
    ...rest,
    ms: performance.now() - since,
  });
}

const valueAsked = (type: unknown, value: unknown): unknown => {
  if (typeof value !== 'string') return value;
  if (type === 'boolean' && /^(true|false)$/i.test(value)) return value.toLowerCase() === 'true';
  return (type === 'object' || type === 'array') && /^\s*[[{]/.test(value) ? (inputIn(value) ?? value) : value;
};

/** The arguments as the tool asks for them: models write a list as its text, and `dueDate` for `due_date`. */
function asAsked({ input_schema: { properties = {} } }: ToolDefinition, input: ToolInput): ToolInput {
  const meant = (name: string): string => {
    const other = Object.keys(properties).find((one) => inOneWord(one) === inOneWord(name));
    return Object.hasOwn(properties, name) || !other || Object.hasOwn(input, other) ? name : other;
  };
  return Object.fromEntries(
    Object.entries(input).map(([name, value]) => [meant(name), valueAsked(Object(properties[meant(name)])['type'], value)]),
  );
}

/** What tools read beside the arguments that they name. */
const readToo = ['id', 'name', 'note', 'to', 'recipient', 'email', 'entityid', 'entitytype', 'recordtype', 'returnfields'];

/** A model that asked for a task "for Bo" must not tell that Bo has it. */
function unusedIn({ input_schema: { properties = {} } }: ToolDefinition, input: ToolInput): string {
  const isRead = (name: string): boolean => Object.hasOwn(properties, name) || readToo.includes(inOneWord(name));
  const unused = Object.keys(input).filter((name) => !isRead(name) && cellText(input[name]));
  return phrase('\nThis tool has no use for, and left out: ', unused.join(', '), '.');
}

const waits: PlaceOffer = { type: 'place', at: { page: 'qvl' }, label: 'Waiting on you' };

async function answerCall(app: App, run: Run, { name, input: given }: Call): Promise<ToolAnswer> {
  const { entityType = '', entityId = '', who, messages } = run;
  const refusal = (result: string): ToolAnswer => ({ result, actions: [], failed: true });
  const tool = [...run.tools, ...(run.extraTools ?? [])].find((one) => one.name === name);
  if (!tool) return refusal(`Unknown tool: ${name}`);
  if (!given) return refusal('Tool error: the arguments broke off or were no JSON object. Call it again, with less in one reply.');
  // Before the gate, which looks at whether a call is confirmed.
  const input = asAsked(tool, given);
  const held = await app.use(chatGate).hold(name, input, entityType, entityId, { who, prompt: messages.at(-1)?.content });
  if (held === null) {
    const answer = await app.use(aiTools).executeAiTool(name, input, entityType, entityId);
    const isOwn = run.tools.includes(tool) && answer.result.startsWith('✓');
    return isOwn ? { ...answer, result: answer.result + unusedIn(tool, input) } : answer;
  }
  return held.startsWith('NOT DONE YET') ? { result: held, actions: [waits] } : refusal(held);
}

function cutTo(text: string, most: number): string {
  return text.length > most ? `${text.slice(0, most)}\n…[${text.length - most} more characters were cut: ask for less at a time]` : text;
}

interface Ran {
  actions: AiAction[];
  /** The first line of what each tool did. */
  outcomes: string[];
  answered: { call: Call; result: string; failed?: boolean | undefined }[];
  /** The tools that should have written something, and refused. */
  refused: string[];
  /** How many of the others did. */
  wrote: number;
}

/** By their names, these look something up and write nothing. */
const onlyReads = /^(search|get|query|list)_/;
/** The tools of connected servers are named as their makers like; most of them read. */
const writesThere =
  /[_-](add|append|book|cancel|comment|create|delete|edit|insert|move|post|publish|remove|reply|save|schedule|send|set|submit|update|upload|write)([_-]|$)/i;
const writes = (tool: string): boolean =>
  tool.startsWith('mcp__') ? writesThere.test(tool.replace(/[a-z](?=[A-Z])/g, '$&_')) : !onlyReads.test(tool);

/** Runs the tools of one reply, one after the other. Their answers share half of what the model can read. */
async function runCalls(app: App, run: Run, calls: readonly Call[], budget: number): Promise<Ran> {
  const ran: Ran = { actions: [], outcomes: [], answered: [], refused: [], wrote: 0 };
  for (const call of calls) {
    if (run.signal?.aborted) break;
    const { actions, result, failed } = await answerCall(app, run, call);
    ran.actions.push(...actions);
    if (result.startsWith('✓')) ran.outcomes.push(result.split('\n', 1)[0]!);
    if (writes(call.name)) {
      if (failed) ran.refused.push(call.name);
      else ran.wrote += 1;
    }
    ran.answered.push({ call, result: cutTo(result, Math.floor(budget / 2 / calls.length)), failed });
  }
  return ran;
}

/** Asks, runs the tools that the model calls, and asks again with their results. */
export async function runLoop(app: App, to: Destination, dialect: Dialect, run: Run): Promise<LoopAnswer> {
  let tools = [...run.tools, ...(run.extraTools ?? [])];
  const budget = Math.max(leastBudget, to.budget - JSON.stringify(tools).length);
  const conversation: Message[] = run.messages.map(({ role, content }) => ({ role, content }));
  const [actions, picked, outcomes]: [AiAction[], string[], string[]] = [[], [], []];
  const report: CallReport = { entityType: run.entityType, entityId: run.entityId, tools: run.tools.length };
  const since = performance.now();
  const refused: string[] = [];
  let [turns, promptChars, webSearchUsed] = [0, 0, false];

  function _done(answer: LoopAnswer, more: CallReport = {}): LoopAnswer {
    const ending = answer.ok ? {} : { ok: false, error: answer.error };
    _agentLog(app, to, { ...report, ...ending, ...more, picked, turns, promptChars, actionsProduced: actions.length, since });
    return answer;
  }

  while (turns < turnCap) {
    const { system, messages, trimmed, systemCut, promptCut } = _clampAiRequest(run.system, conversation, budget);
    if (trimmed)
      Object.assign(report, {
        truncated: true,
        budget,
        charsBefore: inputChars(run.system, conversation),
        cut: systemCut + promptCut,
        promptCut,
      });
    // With each request the tools are sent again, and they are most of a short question.
    promptChars += inputChars(system, messages) + JSON.stringify(tools).length;
    turns += 1;
    const { webSearch = false, maxTokens } = run;
    const request = { system, messages, tools, webSearch, maxTokens };
    const outcome = await unlessStopped(run.signal, () => dialect.ask(app.use(providers), to, request));
    if (!outcome.ok) {
      const { error, tooLarge, refused, status } = outcome;
      const isFirst = turns === 1;
      // Providers refuse the whole request for one tool whose schema they can't take, and those of connected servers are others' work.
      if (isFirst && (status === 400 || status === 422) && tools.length > run.tools.length) {
        app.log(`[ai] asked again without the tools of connected servers: ${error}`);
        [tools, turns, promptChars] = [[...run.tools], 0, 0];
        continue;
      }
      return _done(
        { ok: false, error, actions, ...(isFirst && !tooLarge && !run.signal?.aborted && { unanswered: true }) },
        { refused: refused && isFirst },
      );
    }

    const { message, text, calls, searched = false, paused, cut } = outcome.data;
    webSearchUsed ||= searched;
    if (!calls.length && !paused) {
      const warning = to.local && report.charsBefore ? _aiTruncWarning(report.charsBefore, budget) : '';
      const undone = [...new Set(refused)].map((name) => name.replace(/^mcp__/, '').replace(/_+/g, ' '));
      const said = warning + _degenerateReplyFix(text, outcomes);
      return _done({ ok: true, text: said, actions, webSearchUsed, ...(cut && { cut }), ...(undone.length > 0 && { undone }) });
    }
    picked.push(...calls.map(({ name }) => name));
    // Nobody would read what came of the calls of the last reply.
    if (turns === turnCap) break;
    const ran = await runCalls(app, run, calls, budget);
    actions.push(...ran.actions);
    outcomes.push(...ran.outcomes);
    // What a later reply does makes up for an earlier one.
    refused.splice(0, ran.wrote);
    refused.push(...ran.refused);
    conversation.push(message, ...(calls.length ? dialect.results(ran.answered) : []));
  }
  const error = `The AI had not finished after ${turnCap} steps${outcomes.length ? '; what it did until then stays done' : ''}. Ask for less at a time.`;
  return _done({ ok: false, error, actions }, { hitTurnCap: true });
}
