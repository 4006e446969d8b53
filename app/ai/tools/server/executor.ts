import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { connectedTools } from '#ai/mcp/server/door.ts';
import type { AiAction, ToolAnswer, ToolInput } from '../shared/tool.ts';
import { ToolRefusal, type AiTool, type AiTools } from './door.ts';

async function callConnected(app: App, name: string, input: ToolInput): Promise<ToolAnswer> {
  try {
    return { result: await app.use(connectedTools).call(name, input), actions: [] };
  } catch (error) {
    return { result: `That connected tool did not work: ${reasonOf(error)}`, actions: [], failed: true };
  }
}

export function makeAiTools(app: App): AiTools {
  const tools = new Map(
    app
      .gather('aiTools')
      .flat()
      .map((tool) => [tool.name, tool]),
  );
  const refusalOf = (error: unknown): string => (error instanceof ToolRefusal ? error.message : `Tool error: ${reasonOf(error)}`);
  const isThere = (tool: AiTool): boolean => (!tool.needs || app.answers(tool.needs)) && tool.isThere?.(app) !== false;

  return {
    list: () => [...tools.values()].filter(isThere).map(({ name, description, input_schema }) => ({ name, description, input_schema })),
    hints: () => [...tools.values()].filter(isThere).flatMap((tool) => tool.hint?.(app) || []),

    async executeAiTool(name, toolInput, entityType = '', entityId = '', heldAt) {
      const input = toolInput && typeof toolInput === 'object' ? toolInput : {};
      if (name.startsWith('mcp__')) return callConnected(app, name, input);
      const actions: AiAction[] = [];
      const tool = tools.get(name);
      if (!tool || !isThere(tool)) return { result: `Unknown tool: ${name}`, actions, failed: true };
      try {
        return { result: await tool.run(input, { app, entityType, entityId, actions, heldAt }), actions };
      } catch (error) {
        return { result: refusalOf(error), actions, failed: true };
      }
    },

    async foresee(name, input, entityType = '', entityId = '') {
      const actions: AiAction[] = [];
      try {
        return { result: (await tools.get(name)?.foresee?.(input, { app, entityType, entityId, actions })) ?? '', actions };
      } catch (error) {
        return { result: refusalOf(error), actions, failed: true };
      }
    },
  };
}
