import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { portTakenExit } from '#core/shared/exit-codes.ts';
import type { SheetOffer } from '#core/shared/sheet-offer.ts';
import type { PrintRequest, ToShell } from '#core/shared/shell.ts';
import type { Child } from './platform.ts';
import { messageOf, type Shell } from './shell.ts';
import { stopHard } from './stop-server.ts';

const firstWaitMs = 250;
const longestWaitMs = 30_000;
/** A server that ran this long was a good one: its end says nothing about the next. */
const goodRunMs = 60_000;
const linesKept = 40;

export interface ServerWork {
  /** A live server holds the port already. */
  portTaken(): void;
  quitAsked(): void;
  sheetOffered(offer: SheetOffer): void;
  /** The user wants live meetings to be seen. */
  screenAsked(): void;
}

export interface ServerChild {
  /** Starts it, and again after every end that nobody asked for. */
  startServer(): void;
  /** Ends it for certain. Safe to call any number of times; done once it is gone. */
  stopServer(): Promise<void>;
  /** Whether it has the port: another program may answer there. */
  listens(): boolean;
  /** How often it has ended before it had the port. */
  failedStarts(): number;
  /** What it said last. */
  recentLines(): string[];
}

export function makeServerChild(shell: Shell, script: string, work: ServerWork): ServerChild {
  let child: Child | undefined;
  let stopping: Promise<void> = Promise.resolve();
  let restart: NodeJS.Timeout | undefined;
  let wait = 0;
  let listens = false;
  let failedStarts = 0;
  const recent: string[] = [];
  const keep = (line: string): void => {
    recent.push(line);
    if (recent.length > linesKept) recent.shift();
  };

  function startServer(): void {
    const startedAt = Date.now();
    child = shell.platform.startChild(script, {
      ZOVIRA_DATA_DIR: shell.platform.dataDir,
      ZOVIRA_API_KEY: shell.key,
      ZOVIRA_PORT: String(shell.port),
      ZOVIRA_DESKTOP: '1',
      ...(shell.platform.noTray && { ZOVIRA_NO_TRAY: '1' }),
      ZOVIRA_PRINTS: shell.platform.print ? '1' : '',
    });
    forwardLines(child.output, 'server  ', keep);
    forwardLines(child.errors, 'server! ', keep);
    child.events.on('message', hear);
    child.events.once('exit', (code) => ended(code, Date.now() - startedAt));
  }

  function hear(message: unknown): void {
    const said = Object(message) as ToShell;
    if ('__zvListens' in said) listens = true;
    else if ('__zvQuit' in said) work.quitAsked();
    else if ('__zvSheet' in said) work.sheetOffered(said.__zvSheet);
    else if ('__zvAskScreen' in said) work.screenAsked();
    else if ('__zvPdf' in said) void print(said);
  }

  async function print({ id, address }: PrintRequest): Promise<void> {
    const asker = child;
    try {
      const pdf = await shell.platform.print?.(address);
      asker?.tell({ __zvPdfResult: true, id, ok: Boolean(pdf), ...(pdf && { base64: Buffer.from(pdf).toString('base64') }) });
    } catch (error) {
      asker?.tell({ __zvPdfResult: true, id, ok: false, error: messageOf(error) });
    }
  }

  function ended(code: number | null, ranMs: number): void {
    child = undefined;
    if (!listens) failedStarts += 1;
    listens = false;
    if (shell.shuttingDown) return;
    if (code === portTakenExit) return work.portTaken();
    wait = ranMs > goodRunMs ? firstWaitMs : Math.min(Math.max(firstWaitMs, wait * 2), longestWaitMs);
    console.log(`[shell] the server ended (${code ?? 'killed'}), starting it again in ${wait} ms`);
    restart = setTimeout(startServer, wait);
  }

  return {
    startServer,
    listens: () => listens,
    failedStarts: () => failedStarts,
    recentLines: () => [...recent],
    stopServer() {
      shell.shuttingDown = true;
      clearTimeout(restart);
      if (child)
        stopping = stopHard(child).catch((error: unknown) => console.error(`[shell] could not stop the server: ${messageOf(error)}`));
      child = undefined;
      return stopping;
    },
  };
}

/** Writes a stream's lines, each whole and with the prefix once, to the shell's own output. */
export function forwardLines(stream: Readable, prefix: string, keep: (line: string) => void): void {
  stream.on('error', () => {});
  createInterface({ input: stream }).on('line', (line) => {
    console.log(`${prefix}${line}`);
    keep(line);
  });
}
