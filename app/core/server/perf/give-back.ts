import { setFlagsFromString } from 'node:v8';

const MB = 1024 * 1024;

export interface GiveBackOptions {
  /** What the app may hold while nothing happens, in bytes. */
  fair?: number;
  /** How much of a processor was in use since the last call. */
  load?(): number;
}

/** Above this share of a processor, something is at work. */
const quietLoad = 0.1;
/** All in calls, ten seconds apart. Most kept copies are let go after three minutes of rest, others much later. */
const firstWait = 24;
const longestWait = 360;
/** What a moment of work takes away from the rest: a short job in between does not begin it anew. */
const lostByWork = 6;
/** Once this much is asked for outside its own memory, V8 looks for garbage, in short steps. */
const asksToLook = 80 * MB;

/**
 * Node looks for garbage only as memory is asked for, and keeps for itself the room that it finds. After heavy work the app would
 * hold gigabytes for as long as it rests. To be called every ten seconds: gives them back to the computer once all has been quiet,
 * and looks again later and later while there is nothing to gain.
 */
export function makeGiveBack({ fair = 400 * MB, load = loadSinceLast() }: GiveBackOptions = {}): () => void {
  let rested = 0;
  let wait = firstWait;
  /** What the app held before it last gave back, until the next call, and after that. */
  let before = 0;
  let after = 0;
  return () => {
    const isBusy = load() > quietLoad;
    const held = process.memoryUsage.rss();
    if (before) {
      setFlagsFromString('--no-memory-saver-mode');
      wait = held < 0.9 * before ? firstWait : Math.min(2 * wait, longestWait);
      [before, after] = [0, held];
      return;
    }
    rested = isBusy ? Math.max(0, rested - lostByWork) : rested + 1;
    const hasGrown = held > 1.25 * after;
    if (held <= fair || rested < (hasGrown ? firstWait : wait)) return;
    [rested, before] = [0, held];
    setFlagsFromString('--memory-saver-mode');
    void new ArrayBuffer(asksToLook);
  };
}

function loadSinceLast(): () => number {
  let before = process.cpuUsage();
  let at = performance.now();
  return () => {
    const { user, system } = process.cpuUsage(before);
    const passed = performance.now() - at;
    before = process.cpuUsage();
    at = performance.now();
    return (user + system) / 1000 / passed;
  };
}
