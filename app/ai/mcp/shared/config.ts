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
  }
}
