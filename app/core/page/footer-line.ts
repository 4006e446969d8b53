type Glow = 'running' | 'done' | 'error';

const idleTexts = new Set(['ready', '', 'idle', 'Shared Activity available']);
const workingPrefix = 'quorvel. — ';

/** The status line in the footer; a page without one is told nothing. */
export function lineElement(): HTMLElement | null {
  return document.getElementById('footerStatus');
}

export function lineText(): string {
  return lineElement()?.textContent.trim() ?? '';
}

export function lineColour(): string {
  return lineElement()?.style.color ?? '';
}

export function lineIsIdle(): boolean {
  return idleTexts.has(lineText());
}

const withoutCount = (text: string): string => text.replaceAll(/\d+/g, '');

/** A screen reader tells what stands there, but neither each step of a count nor what somebody says it aloud already. */
export function writeLine(text: string, colour = '', isTold = false): void {
  const line = lineElement();
  if (!line) return;
  line.ariaLive = isTold || idleTexts.has(text) || withoutCount(text) === withoutCount(lineText()) ? 'off' : 'polite';
  line.textContent = text;
  line.style.color = colour;
}

/** While work owns the line, its steps stand behind the name of the one who works. */
export function writeStep(text: string, colour = ''): void {
  writeLine(text === 'ready' ? text : workingPrefix + text, colour);
}

/** Lets the whole footer tell whether the app is at work. */
export function _setLogoState(state: 'running' | 'idle'): void {
  if (state === 'running') glow('running');
  else dim('running');
  pulse(state === 'running' ? 'running' : undefined);
}

/** Lights the product's mark and its word, in place of any other light. */
export function glow(kind: Glow): void {
  dim('running', 'done', 'error');
  for (const mark of productMarks()) mark.classList.add(kind);
}

export function dim(...kinds: Glow[]): void {
  for (const mark of productMarks()) mark.classList.remove(...kinds);
}

function productMarks(): Element[] {
  return [...document.querySelectorAll('#zoviraLogo, #zoviraLogoLabel')];
}

export function pulse(kind?: Glow): void {
  const dot = document.getElementById('footerPulse');
  if (dot) dot.className = kind ? `pulse ${kind}` : 'pulse';
}
