// An MCP server as a user might connect one. It is run as a child process, and its tools do what a test needs of them.
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';

const server = new McpServer({ name: 'stand-in', version: '1.0.0' });
const said = (text: string) => ({ content: [{ type: 'text' as const, text }] });

server.registerTool('who.am.i', { description: 'Its process and its secret.' }, () => said(`${process.pid} ${process.env['SECRET']}`));
server.registerTool('picture', {}, () => ({ content: [{ type: 'image', data: 'AA==', mimeType: 'image/png' }] }));
server.registerTool('refuse', {}, () => ({ ...said('The calendar is locked.'), isError: true }));
server.registerTool('die', {}, () => new Promise<never>(() => process.kill(process.pid, 'SIGKILL')));
await server.connect(new StdioServerTransport());
