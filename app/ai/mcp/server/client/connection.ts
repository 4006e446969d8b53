import { delimiter, dirname, isAbsolute } from 'node:path';
import type { Tool } from '@modelcontextprotocol/sdk/types.js';
import { appVersion } from '#core/server/version.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { McpServer } from '../../shared/config.ts';
import { findBin } from './catalog.ts';

/** The longest wait for one answer. */
export const CALL_MS = 45_000;
/** A first start may download the server, or have the user sign in. */
const START_MS = 5 * 60_000;
const PING_MS = 5000;

export interface ToolResult {
  content?: { type?: string; text?: string }[];
  isError?: boolean;
}

/** One server that runs as a child process. */
export interface Connection {
  tools: Tool[];
  /** Fails at once when the process ends meanwhile. */
  call(name: string, args: object): Promise<ToolResult>;
  /**
   * Whether it still answers; not asked where it was used within `rest`. One that hangs or has lost its line, as after the
   * computer slept, is ended, and the next use starts another.
   */
  isAwake(rest?: number): Promise<boolean>;
  close(): Promise<void>;
}

/** Why a program ended, of all that it said: not where its code stood, nor where its log lies. */
export function reasonIn(said: string): string {
  const lines = said.split('\n').filter((line) => /\p{L}/u.test(line) && !/^\s*at |^Node\.js v|complete log of this run/.test(line));
  const reason = lines.findLast((line) => /(?:error|reason): \S/i.test(line)) ?? lines.at(-1) ?? '';
  return reason
    .replace(/^.*(?:error|reason): /i, '')
    .replace(/getaddrinfo [A-Z_]+ (\S+)/, 'no connection to $1')
    .trim();
}

/** Starts a server and reads its tools, unless that is given up before. It gets its own variables and the few that any program needs, but none of the app's. */
export async function connect({ name, command, args, env }: McpServer, ended: () => void, givenUp: AbortSignal): Promise<Connection> {
  const [{ Client }, { StdioClientTransport }, { ErrorCode }] = await Promise.all([
    import('@modelcontextprotocol/sdk/client/index.js'),
    import('@modelcontextprotocol/sdk/client/stdio.js'),
    import('@modelcontextprotocol/sdk/types.js'),
  ]);
  // Claude Desktop's servers name theirs without its folder, and the PATH may be short.
  const program = /[\\/]/.test(command) ? command : findBin(command) || command;
  // A launcher such as npx looks for its runtime on the PATH, and lies beside it.
  const PATH = [isAbsolute(program) && dirname(program), process.env['PATH']].filter(Boolean).join(delimiter);
  const transport = new StdioClientTransport({ command: program, args, env: { PATH, ...env }, stderr: 'pipe' });
  // Some quote the key that they refuse, and their words end up on the page and in the log.
  const withoutKeys = (said: string): string =>
    Object.values(env).reduce((text, value) => (value.length < 8 ? text : text.replaceAll(value, '•••')), said);
  let said = '';
  transport.stderr?.on('data', (bytes: Buffer) => (said = (said + bytes).slice(-20_000)));
  const client = new Client({ name: 'zovira', version: appVersion });
  let hasEnded = false;
  client.onclose = () => {
    hasEnded = true;
    ended();
  };

  function inWords(error: unknown): never {
    const { code, data } = error as NodeJS.ErrnoException & { data?: { timeout?: number } };
    if (code === 'ENOENT') throw new Error(`${command} is not on this computer`, { cause: error });
    if (hasEnded || givenUp.aborted)
      throw new Error(`${name} stopped${phrase(': ', withoutKeys(reasonIn(said)).slice(0, 200))}`, { cause: error });
    throw data?.timeout ? new Error(`${name} did not answer within ${data.timeout / 1000} s`, { cause: error }) : error;
  }
  async function start(): Promise<Tool[]> {
    await client.connect(transport, { timeout: START_MS, signal: givenUp });
    const tools: Tool[] = [];
    let cursor: string | undefined;
    do {
      const page = await client.listTools({ cursor }, { timeout: CALL_MS });
      tools.push(...page.tools);
      cursor = page.tools.length && tools.length < 1000 ? page.nextCursor : undefined;
    } while (cursor);
    return tools;
  }

  let usedAt = Date.now();
  async function isAwake(rest = 0): Promise<boolean> {
    if (Math.abs(Date.now() - usedAt) < rest) return true;
    // Not every server knows what it is asked, but that is an answer.
    const answers = await client.ping({ timeout: PING_MS }).then(
      () => true,
      ({ code }: { code?: unknown }) => code === ErrorCode.MethodNotFound,
    );
    if (!answers) ended();
    return answers;
  }

  try {
    return {
      tools: await start().catch(inWords),
      isAwake,
      async call(tool, input) {
        usedAt = Date.now();
        try {
          return (await client.callTool({ name: tool, arguments: { ...input } }, undefined, { timeout: CALL_MS })) as ToolResult;
        } catch (error) {
          // Who failed for a lost line is asked again at once, and by then another one is there.
          await isAwake();
          return inWords(error);
        }
      },
      close: () => client.close(),
    };
  } catch (error) {
    void client.close();
    throw error;
  }
}
