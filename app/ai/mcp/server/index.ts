import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { ConfigChange } from '#core/shared/config.ts';
import { allowList } from '../shared/allow.ts';
import { libraryList } from '../shared/library.ts';
import { claudeDesktop, followMove, openClaudeDesktop } from './client/claude-desktop.ts';
import { makeMcpClient, mcpClient } from './client/client.ts';
import { answerConnections } from './client/routes.ts';
import { connectedTools, outsideWriting } from './door.ts';
import { answerGate, connector, connectorKey, leaveKey, newKey, switches, workAlone } from './outside/gate.ts';
import { answerPrompts } from './outside/prompts.ts';
import { answerSummary, bookCounts, makeSummary } from './outside/summary.ts';
import { _cfSweep, answerWritingJobs, makeOutsideWriting, resumeJobs } from './outside/writing-jobs.ts';

const otherMethods = [allowList, libraryList].flatMap(({ path }) =>
  (['PUT', 'DELETE'] as const).map((method) => answer({ method, path }, {}, () => refuse(405, 'GET or POST'))),
);

/** Only their own route changes them. */
function withoutSwitches(sent: ConfigChange): ConfigChange {
  delete sent.mcpAllow;
  return sent;
}

export const mcp: ServerFeature = {
  services: [
    provide(mcpClient, makeMcpClient),
    provide(connectedTools, (app) => app.use(mcpClient)),
    provide(claudeDesktop, openClaudeDesktop),
    provide(connectorKey, newKey),
    provide(bookCounts, makeSummary),
    provide(outsideWriting, makeOutsideWriting),
  ],
  routes: [...answerConnections, ...answerGate, ...answerPrompts, answerSummary, ...answerWritingJobs, ...otherMethods],
  hooks: [switches, workAlone],
  guest: connector,
  config: { secrets: ['mcpServers[].env'], fromPage: withoutSwitches },
  tables: { unaudited: ['claude_job'] },
  start(app) {
    try {
      leaveKey(app);
    } catch (error) {
      app.log(`[mcp] an outside assistant can’t connect, for its key was not written: ${reasonOf(error)}`);
    }
    for (const work of [resumeJobs, followMove]) void work(app).catch((error: unknown) => app.log(`[mcp] ${reasonOf(error)}`));
    app.every('writing jobs that are due', 30_000, () => _cfSweep(app));
  },
};
