import { ask } from '#core/page/ask.ts';
import { keep, kept } from '#core/page/kept.ts';
import { holdsTyped } from '#core/page/leaving.ts';
import { clockOffsets } from '#core/shared/clock.ts';
import { version } from '#core/shared/server.ts';
import { restartRoute } from '../shared/identity.ts';
import { reloadOnceBack } from './reload-once-back.ts';

const atLoad = clockOffsets();
/** The clock for which the server was last started anew. One that keeps another all the same, as a setting of its own, is left with it. */
const startedUnder = 'zovira_server_clock';

/**
 * A laptop that flew along has another time zone. Neither the server nor a window that is open takes it up by itself, so both
 * begin anew, the window once nothing typed would be lost.
 */
export async function followClock(): Promise<void> {
  const here = clockOffsets();
  const server = await ask(version, {});
  const isServerBehind = 'clock' in server && server.clock !== here && kept(startedUnder) !== here;
  if ((!isServerBehind && here === atLoad) || holdsTyped()) return;
  if (isServerBehind) {
    keep(startedUnder, here);
    const answer = await ask(restartRoute, {});
    if (!answer.ok && here === atLoad) return;
  }
  // Another window may have asked for the restart a moment ago.
  setTimeout(reloadOnceBack, 2500);
}
