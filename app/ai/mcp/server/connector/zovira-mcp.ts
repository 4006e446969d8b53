// The app's own MCP server. An outside assistant starts this program and speaks to it over its standard input and output. It
// holds nothing of the book: all that it reads and writes goes through the routes of the running app.
import { setImmediate as turn, setTimeout as pause } from 'node:timers/promises';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import {
  CallToolRequestSchema,
  GetPromptRequestSchema,
  ListPromptsRequestSchema,
  ListResourcesRequestSchema,
  ListToolsRequestSchema,
  ReadResourceRequestSchema,
  type Tool,
} from '@modelcontextprotocol/sdk/types.js';
import { appVersion } from '#core/server/version.ts';
import { inputOf, toolList, type ToolDefinition } from '#ai/tools/shared/tool.ts';
import { allowList, groupOf } from '../../shared/allow.ts';
import { callAppTool, NOT_OFFERED, toolDone, usableTools } from '../../shared/app-tools.ts';
import { bookSummary, markdown } from '../../shared/book-summary.ts';
import { saveAiWork } from '../../shared/writing-jobs.ts';
import { makeIo, type Io } from './io.ts';
import { INSTRUCTIONS_ADD, promptGet, promptList } from './prompts.ts';
import { outsideTools } from './tool-sets.ts';
import type { OutsideTool } from './tool.ts';

const { ZOVIRA_PORT: port = '3131', ZOVIRA_DATA_DIR: dataDir = 'data' } = process.env;
const io = makeIo(port, dataDir);

const summary = {
  uri: 'zovira://book/summary',
  name: 'The book, right now',
  description: 'People, accounts, deals and what waits, counted.',
  mimeType: 'text/markdown',
};
const instructions = [
  'zovira is the user’s book of companies, contacts, deals and mail, kept on their own computer.',
  'Find a record with search_records, count and list with query_records, and read one whole with get_record_context. Copy ids exactly, and ask before you change anything.',
  'You can draft mail but never send it: a draft waits in the app for the user.',
  INSTRUCTIONS_ADD,
].join(' ');

let appTools: ToolDefinition[] | undefined;

const asListed = ({ name, description, input_schema }: ToolDefinition): Tool => ({
  name,
  description: description.slice(0, 1000),
  inputSchema: (input_schema ?? inputOf()) as Tool['inputSchema'],
});

async function listTools(): Promise<Tool[]> {
  appTools ??= (await io.api(toolList, {})).tools.filter(
    ({ name }) => !NOT_OFFERED.has(name) && !outsideTools.some((own) => own.name === name),
  );
  const [{ names }, { groups }] = await Promise.all([io.api(usableTools, {}), io.api(allowList, {})]);
  const switchedOff = groups.flatMap(({ on, tools }) => (on ? [] : tools));
  return [...appTools, ...outsideTools.filter(({ name }) => names.includes(name))]
    .filter(({ name }) => !switchedOff.includes(name))
    .map(asListed);
}

let awaited: Promise<void> | undefined;

async function askAgainOnceThere(): Promise<void> {
  const isThere = (): Promise<boolean> =>
    io.api(usableTools, {}).then(
      () => true,
      () => false,
    );
  while (!(await isThere())) await pause(3000, undefined, { ref: false });
  awaited = undefined;
  await server.sendToolListChanged();
  await server.sendPromptListChanged();
}

const locked = 423;

/** Many open the assistant before the app, or before they unlock it, and it asks for the tools once. Until then it has those that are known without the app. */
function listWithout(error: Error): Tool[] {
  if (typeof error.cause === 'number' && error.cause !== locked) throw error;
  awaited ??= askAgainOnceThere();
  return [...(appTools ?? []), ...outsideTools].filter(({ name }) => !groupOf(name)).map(asListed);
}

interface Called {
  result: string;
  failed?: boolean;
  /** It was more than a look. */
  acted?: boolean;
}

/** What it did stands in the AI's log, as the work of the app's own tools does. */
async function runOwn(tool: OutsideTool, input: Record<string, unknown>): Promise<Called> {
  let acted = false;
  const watched: Io = {
    api(route, sent) {
      // Saved work is logged with its record.
      acted ||= route.method !== 'GET' && route.path !== saveAiWork.path;
      return io.api(route, sent);
    },
    put(...sent) {
      acted = true;
      return io.put(...sent);
    },
  };
  const result = await tool.run(input, watched);
  const said = result.replace('✓ ', '').split('\n', 1)[0]!.slice(0, 300);
  if (acted) await io.api(toolDone, { name: tool.name, said }).catch(() => {});
  return { result, acted };
}

async function callTool(name: string, input: Record<string, unknown>): Promise<Called> {
  const own = outsideTools.find((tool) => tool.name === name);
  try {
    if (own) return await runOwn(own, input);
    const called = await io.api(callAppTool, { name, input });
    return { ...called, acted: called.result.startsWith('✓') };
  } catch (error) {
    return { result: (error as Error).message, failed: true };
  }
}

const repeatedWithin = 60_000;
const unanswered = new Map<string, Promise<Called>>();

/** An assistant that has waited too long gives a call up and makes it again. What it asked for is done once all the same. */
async function callOnce(name: string, input: Record<string, unknown>, givenUp: AbortSignal): Promise<Called> {
  const key = JSON.stringify([name, input]);
  const call = unanswered.get(key) ?? callTool(name, input);
  unanswered.set(key, call);
  const called = await call;
  // Word that it gave up may be on its way.
  if (called.acted && !givenUp.aborted) await pause(50);
  const forget = (): unknown => unanswered.get(key) === call && unanswered.delete(key);
  if (givenUp.aborted && called.acted) setTimeout(forget, repeatedWithin).unref();
  else forget();
  return called;
}

const server = new Server(
  { name: 'zovira', version: appVersion },
  { capabilities: { tools: { listChanged: true }, prompts: { listChanged: true }, resources: {} }, instructions },
);
server.setRequestHandler(ListToolsRequestSchema, async () => ({ tools: await listTools().catch(listWithout) }));
server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
  // Who thinks better of it at once says so right behind the call.
  await pause(20);
  // On a busy machine that word may have come by now, and still be unread.
  await turn();
  if (signal.aborted) return { content: [{ type: 'text', text: 'Cancelled: nothing was done.' }], isError: true };
  const { result, failed = false } = await callOnce(params.name, params.arguments ?? {}, signal);
  // Some texts are cut to fit, also within an emoji.
  return { content: [{ type: 'text', text: result.toWellFormed() }], isError: failed };
});
server.setRequestHandler(ListPromptsRequestSchema, async () => ({
  prompts: (await promptList(io)).map(({ name, description, arguments: asked }) => ({ name, description, arguments: asked })),
}));
server.setRequestHandler(GetPromptRequestSchema, async ({ params }) => {
  const { description, text } = await promptGet(io, params.name, params.arguments);
  return { description, messages: [{ role: 'user', content: { type: 'text', text } }] };
});
server.setRequestHandler(ListResourcesRequestSchema, () => ({ resources: [summary] }));
server.setRequestHandler(ReadResourceRequestSchema, async ({ params: { uri } }) => {
  if (uri !== summary.uri) throw new Error(`no resource at ${uri}`);
  return { contents: [{ uri, mimeType: summary.mimeType, text: markdown(await io.api(bookSummary, {})) }] };
});
await server.connect(new StdioServerTransport());
