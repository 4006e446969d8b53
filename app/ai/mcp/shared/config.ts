/** A tool server that the user connected, run as a child process. */
export interface McpServer {
  id: string;
  name: string;
  command: string;
  args: string[];
  env: Record<string, string>;
  enabled: boolean;
  from?: string;
  catalog?: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    mcpServers: McpServer[];
    /** What an outside assistant may do, by group; only true counts. */
    mcpAllow: Record<string, boolean>;
    /** False keeps the chat from offering what is not connected. */
    mcpHint: boolean;
    /** Whether the outside assistant gets to write summaries and reports first, and for how many minutes. */
    claudeFirst: { on?: boolean; waitMin?: number };
    /** The pack that was chosen at the first start. */
    setupPackChosen: string;
  }
}
