import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { route, type Method } from '#core/shared/route.ts';
import { features } from '#features.server.ts';
import type { ToolAnswer, ToolInput } from '../shared/tool.ts';
import { aiTools } from './door.ts';

export interface ToolApp extends TestApp, AsyncDisposable {
  call(name: string, input?: ToolInput, ...more: [entityType?: string, entityId?: string, heldAt?: string]): Promise<ToolAnswer>;
  /** Only the text that the model reads. */
  read(name: string, input?: ToolInput): Promise<string>;
}

/** The whole app. `answers`, by method and path, stand in for the routes of other features. */
export async function startToolApp(answers: { [route: string]: (sent: ToolInput) => object } = {}): Promise<ToolApp> {
  const routes = Object.entries(answers).map(([address, work]) =>
    answer(route<ToolInput, object>(...(address.split(' ') as [Method, string])), z.looseObject({}), work),
  );
  const rest = features.map((feature): ServerFeature => ({
    ...feature,
    routes: feature.routes?.filter(({ method, path }) => !(`${method} ${path}` in answers)),
  }));
  const app = await startTestApp([...rest, { routes }]);
  const call: ToolApp['call'] = (...given) => app.use(aiTools).executeAiTool(...given);
  return Object.assign(app, {
    call,
    read: async (name: string, input?: ToolInput) => (await call(name, input)).result,
    [Symbol.asyncDispose]: () => app.close(),
  });
}
