// The app's own MCP server. An outside assistant starts this program and speaks to it over its standard input and output. It
// holds nothing of the book: all that it reads and writes goes through the routes of the running app.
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
import { allowList } from '../../shared/allow.ts';
import { callAppTool, NOT_OFFERED, usableTools } from '../../shared/app-tools.ts';
import { bookSummary, markdown } from '../../shared/book-summary.ts';
import { makeIo } from './io.ts';
import { INSTRUCTIONS_ADD, promptGet, promptList } from './prompts.ts';
import { outsideTools } from './tool-sets.ts';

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

async function listTools(): Promise<Tool[]> {
  appTools ??= (await io.api(toolList, {})).tools.filter(
    ({ name }) => !NOT_OFFERED.has(name) && !outsideTools.some((own) => own.name === name),
  );
  const [{ names }, { groups }] = await Promise.all([io.api(usableTools, {}), io.api(allowList, {})]);
  const switchedOff = groups.flatMap(({ on, tools }) => (on ? [] : tools));
  return [...appTools, ...outsideTools.filter(({ name }) => names.includes(name))]
    .filter(({ name }) => !switchedOff.includes(name))
    .map(({ name, description, input_schema }) => ({
      name,
      description: description.slice(0, 1000),
      inputSchema: (input_schema ?? inputOf()) as Tool['inputSchema'],
    }));
}

async function callTool(name: string, input: Record<string, unknown>): Promise<{ result: string; failed?: boolean }> {
  const own = outsideTools.find((tool) => tool.name === name);
  try {
    return own ? { result: await own.run(input, io) } : await io.api(callAppTool, { name, input });
  } catch (error) {
    return { result: (error as Error).message, failed: true };
  }
}

const server = new Server(
  { name: 'zovira', version: appVersion },
  { capabilities: { tools: {}, prompts: {}, resources: {} }, instructions },
);
server.setRequestHandler(ListToolsRequestSchema, async () => ({ tools: await listTools() }));
server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
  const { result, failed = false } = await callTool(params.name, params.arguments ?? {});
  return { content: [{ type: 'text', text: result }], isError: failed };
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
