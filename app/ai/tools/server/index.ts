import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { toolList } from '../shared/tool.ts';
import { aiTools, mentions, recordQueries, toolLoops } from './door.ts';
import { makeAiTools } from './executor.ts';
import { makeToolLoops } from './loops/tool-loops.ts';
import { resolveMentionContext } from './mentions.ts';
import { makeRecordQueries } from './queries/record-queries.ts';
import { automationTools } from './tools/automations.ts';
import { outwardTools } from './tools/outward.ts';
import { prospectingTools } from './tools/prospecting.ts';
import { readingTools } from './tools/reading.ts';
import { customReport } from './tools/report.ts';
import { searchDocuments } from './tools/search-documents.ts';
import { writingTools } from './tools/writing.ts';

export const tools: ServerFeature = {
  services: [
    provide(aiTools, makeAiTools),
    provide(toolLoops, makeToolLoops),
    provide(recordQueries, makeRecordQueries),
    provide(mentions, (app) => ({ resolveMentionContext: (tagged) => resolveMentionContext(app, tagged) })),
  ],
  routes: [answer(toolList, {}, (_, app) => ({ ok: true, tools: app.use(aiTools).list() }))],
  aiTools: [...readingTools, searchDocuments, customReport, ...writingTools, ...prospectingTools, ...outwardTools, ...automationTools],
};
