import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { portTakenExit } from '#core/shared/exit-codes.ts';
import { runServer, type RunningServer, type ServerSettings } from './run-server.ts';

const firstWaitMs = 250;
const longestWaitMs = 5000;

/** Runs the server without the desktop shell: again after every end that nobody asked for, so that open windows go on. */
export async function keepServer(given: ServerSettings): Promise<void> {
  const settings = { ...given, environment: { ...given.environment, ZOVIRA_KEPT: '1' } };
  let server: RunningServer | undefined = await runServer(settings);
  let isAsked = false;
  const end = (): void => {
    isAsked = true;
    void server?.stop();
  };
  process.once('SIGINT', end).once('SIGTERM', end);
  console.log(`\nOpen ${await server.invite()} in a browser.\n`);
  const same = { ...settings, port: Number(new URL(server.address).port), key: server.key };
  for (let wait = firstWaitMs; ; wait = server ? firstWaitMs : Math.min(2 * wait, longestWaitMs)) {
    const isWell = server && (await endedWell(server));
    // Ctrl+C reaches the server too, at times before this process.
    if (isAsked || isWell) return;
    console.log('The server ended and is started again.');
    await pause(wait);
    if (isAsked) return;
    server = await runServer(same).catch(() => undefined);
    if (isAsked) return server?.stop();
  }
}

async function endedWell({ process }: RunningServer): Promise<boolean> {
  if (process.exitCode === null && process.signalCode === null) await once(process, 'exit');
  return process.exitCode === 0 || process.exitCode === portTakenExit;
}
