import { dim, glow, lineColour, lineIsIdle, pulse, writeLine, writeStep } from './footer-line.ts';
import { on } from './handlers.ts';

/** The labels of the jobs that run, the latest last. */
const running: string[] = [];
/** The colour that the status line had before the jobs took it; undefined while they don't own it. */
let colourBefore: string | undefined;

export function _busyBegin(label = ''): void {
  running.push(label);
  _busyApply();
}

export function _busyEnd(): void {
  running.pop();
  _busyApply();
}

function release(): void {
  if (colourBefore === undefined) return;
  writeLine('ready', colourBefore);
  colourBefore = undefined;
}

/** Writes the footer anew from the jobs that run. A script run has the footer to itself. */
export function _busyApply(): void {
  if (on.isRunning) return;
  if (!running.length) {
    pulse();
    dim('running');
    return release();
  }
  pulse('running');
  glow('running');
  if (colourBefore === undefined) {
    if (!on._busyOverride && !lineIsIdle()) return;
    colourBefore = lineColour();
  }
  writeStep(on._busyOverride || running.findLast((label) => label) || 'Analyzing…');
}

/** Whoever held the line has ended: it goes to the jobs that still run. */
export function passLineOn(): void {
  if (running.length) _busyApply();
}

declare module './handlers.ts' {
  interface Handlers {
    /** What a named job calls itself; it stands over every other label and takes a line that another wrote. */
    _busyOverride?: string | undefined;
  }
}
