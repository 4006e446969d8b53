import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { toolList } from '../shared/tool.ts';
import { aiTools } from './door.ts';
import { makeAiTools } from './executor.ts';

export const tools: ServerFeature = {
  services: [provide(aiTools, makeAiTools)],
  routes: [answer(toolList, {}, (_, app) => ({ ok: true, tools: app.use(aiTools).list() }))],
};
