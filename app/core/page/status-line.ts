import { passLineOn } from './busy.ts';
import { dim, glow, lineColour, lineElement, lineIsIdle, lineText, pulse, writeLine, writeStep } from './footer-line.ts';

export type NoticeKind = 'success' | 'error' | 'warning' | 'info' | 'loading';

/** The text of the last toast's echo: while the line still holds it, the next echo may take its place. */
let echoed = '';
/** What the line waits for: whoever writes there next cancels it. */
let _zvFooterEchoT: ReturnType<typeof setTimeout> | undefined;

function echoStands(): boolean {
  return echoed !== '' && lineText() === echoed;
}

function endEcho(): void {
  dim('done', 'error');
  pulse();
  if (echoStands()) writeLine('ready');
  echoed = '';
  passLineOn();
}

/** Repeats a toast in the status line, unless something else speaks there. */
export function _zvFooterEcho(kind: NoticeKind, text: string, holdMs = 3500): void {
  if (!lineElement() || !text || (!lineIsIdle() && !echoStands())) return;
  glow(kind === 'error' || kind === 'warning' ? 'error' : 'done');
  pulse('running');
  writeLine(text.slice(0, 90), kind === 'error' ? 'var(--red)' : kind === 'warning' ? 'var(--amber)' : '', true);
  echoed = lineText();
  clearTimeout(_zvFooterEchoT);
  _zvFooterEchoT = setTimeout(endEcho, Math.max(2000, holdMs));
}

/** Takes a toast's echo back: what it said was undone, or dealt with. */
export function endEchoOf(text: string): void {
  if (!echoStands() || echoed !== text.slice(0, 90)) return;
  clearTimeout(_zvFooterEchoT);
  endEcho();
}

/** Keeps a text in the line, over every echo, until `_zvFooterDone`. */
export function _zvFooterPin(text: string, colour = 'var(--accent)'): void {
  clearTimeout(_zvFooterEchoT);
  dim('done', 'error');
  writeLine(text.slice(0, 90), colour);
  pulse('running');
}

export function _zvFooterDone(text: string, kind?: NoticeKind): void {
  clearTimeout(_zvFooterEchoT);
  const failed = kind === 'error';
  writeLine(text.slice(0, 90), failed ? 'var(--red)' : 'var(--green)');
  pulse(failed ? 'error' : 'done');
  _zvFooterEchoT = setTimeout(() => {
    writeLine('ready');
    pulse();
    passLineOn();
  }, 8000);
}

export interface Operation {
  step(message: string): void;
  done(message?: string): void;
  error(message?: string): void;
}

/** The status of one long action: any number of steps, then `done` or `error` once. It writes only in a line it found idle. */
export function _procStatus(first = 'Working…'): Operation {
  const owned = lineIsIdle();
  const colour = lineColour();
  let said = '';
  const say = (message: string, tint?: string): void => {
    if (!owned) return;
    writeStep(message, tint);
    said = lineText();
  };
  const settle = (): void => {
    dim('running', 'done', 'error');
    if (lineText() === said) say('ready', colour);
    passLineOn();
  };
  glow('running');
  say(first);
  return {
    step: (message) => say(message),
    done(message) {
      glow('done');
      if (!message) return settle();
      say(message);
      setTimeout(settle, 3500);
    },
    error(message = 'Error') {
      glow('error');
      say(message, 'var(--red)');
      setTimeout(settle, 6000);
    },
  };
}
