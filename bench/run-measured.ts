import { join } from 'node:path';
import { root } from '../tools/build-page.ts';
import { buildServer } from '../tools/build-server.ts';
import { runServer, type RunningServer } from '../tools/run-server.ts';

const bundle = join(root, '.cache/bench-server/measured-server.js');

/** Starts the server as people run it, which also tells what it uses: built, for its sources take 40 MB more. */
export async function runMeasured(dataDir: string): Promise<RunningServer> {
  await buildServer('bench/measured-server.ts', bundle);
  return runServer({ dataDir, script: bundle, environment: { ZOVIRA_STAY: '1' } });
}
