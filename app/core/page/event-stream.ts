import type { ServerEvent } from '#core/shared/events.ts';
import { serverFound, serverLost } from './away.ts';
import { on } from './handlers.ts';
import { followUpdate } from './follow-update.ts';
import { dropSharedReads } from './shared-reads.ts';
import { completePage, isWhole } from './whole-page.ts';

/**
 * Browsers keep at most six connections to one server, for all windows together. So one window reads the stream and
 * passes on what it hears; when it closes, the next takes its place.
 */
const turn = 'zovira-events';
const windows = new BroadcastChannel(turn);
type Passed = { text: string } | 'opened' | 'lost' | 'joined';
windows.onmessage = ({ data }: MessageEvent<Passed>) => {
  if (data === 'opened') opened();
  else if (data === 'lost') serverLost();
  else if (data === 'joined') wakeReader();
  else void read(data.text);
};

let asked = false;
let isReader = false;
let stream: EventSource | undefined;
let connecting = false;
let connectingTimer: ReturnType<typeof setTimeout> | undefined;
let retries = 0;
let openedBefore = false;

/** Features take their own events by wrapping this, and pass every event on. */
export function onEvent(event: ServerEvent): void {
  if (event.type === 'data') {
    dropSharedReads();
    on._zvDataChanged(event.tables, event.by);
  } else if (event.type === 'log') on.appendLog?.(event.text, event.level);
}

async function read(text: string): Promise<void> {
  if (!text || text === 'undefined' || text === 'null') return;
  try {
    const event = JSON.parse(text) as ServerEvent;
    if (event.type === 'server_shutdown') window.close();
    else {
      // Features that take the event may be on their way.
      if (!isWhole()) await completePage();
      on.onEvent(event);
    }
  } catch (error) {
    if (!(error instanceof SyntaxError)) console.error('[events]', error);
  }
}

/** Nobody knows what was written while the stream was down, so everything shown is read again. */
function opened(): void {
  retries = 0;
  if (openedBefore) {
    dropSharedReads();
    on._zvDataChanged({ '*': 1 });
    serverFound();
    void followUpdate();
  }
  openedBefore = true;
}

function unlatch(): void {
  clearTimeout(connectingTimer);
  connecting = false;
}

function failed(): void {
  windows.postMessage('lost' satisfies Passed);
  serverLost();
  if (stream?.readyState !== EventSource.CLOSED) return;
  stream = undefined;
  unlatch();
  setTimeout(openStream, Math.min(10_000 * 2 ** retries++, 120_000));
}

/**
 * The window that reads may have been left open while the app was started anew, and be refused since. A window that was let in
 * lets it in too, and must not wait until it tries again.
 */
function wakeReader(): void {
  if (isReader && !stream) openStream();
}

async function waitForTurn(): Promise<void> {
  const takeTurn = (free: Lock | null): Promise<void> | undefined => {
    if (!free) return undefined;
    isReader = true;
    openStream();
    return new Promise(() => {});
  };
  await navigator.locks.request(turn, { ifAvailable: true }, takeTurn);
  openedBefore = true;
  windows.postMessage('joined' satisfies Passed);
  await navigator.locks.request(turn, takeTurn);
}

/** Sees to it that this window hears the server's events. */
export function connectSSE(): void {
  if (isReader) return openStream();
  if (!asked) void waitForTurn();
  asked = true;
}

function openStream(): void {
  if (connecting || stream?.readyState === EventSource.OPEN) return;
  stream?.close();
  connecting = true;
  connectingTimer = setTimeout(unlatch, 2000);
  stream = new EventSource('/events');
  stream.onopen = () => {
    windows.postMessage('opened' satisfies Passed);
    opened();
  };
  stream.onmessage = ({ data }: MessageEvent<string>) => {
    windows.postMessage({ text: data } satisfies Passed);
    void read(data);
  };
  stream.onerror = failed;
}
