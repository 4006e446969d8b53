import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { icon, type IconKey } from '#core/page/icons/icon.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button } from '#core/page/kit/button.ts';
import { openDialog } from '#core/page/kit/dialog.ts';
import { runningVersion } from './reports.ts';

export interface Slide {
  icon: IconKey;
  title: string;
  text: string;
}

/** The slides of each release, the newest release last. */
export const WHATS_NEW: Record<string, Slide[]> = {
  '0.1.0': [
    {
      icon: 'message',
      title: 'One box for everything',
      text: 'Ask about your book, have a record prepared for your review, or get an account written up as a PDF. Type @ to name a record. The chat is on the dashboard, and at the corner of every other page.',
    },
    {
      icon: 'pin',
      title: 'A dashboard of your own',
      text: 'Pin notes, figures, feeds and shortcuts to the side panels, or ask the chat for a card. Figures keep themselves up to date.',
    },
    {
      icon: 'help',
      title: 'Help where you are',
      text: 'The chat’s Support view answers from the documentation of the page on screen. One press sends a question or the app log to us.',
    },
  ],
};

const seenKey = 'zvWhatsNewSeen';
/** While the screen is up: the release that it shows, its slides, and the one on screen. */
let _zvWnVer = '';
let _zvWnSlides: readonly Slide[] = [];
let _zvWnIx = 0;

const slidesOf = (key: string): Slide[] => WHATS_NEW[key] ?? [];
/** It holds the count, so that a deck that has grown is shown once more. */
const markOf = (key: string): string => `${key}:${slidesOf(key).length}`;

function wasSeen(key: string): boolean {
  const [release, slides] = kept(seenKey)?.split(':') ?? [];
  return release === key && Number(slides) >= slidesOf(key).length;
}

export function _zvWnKeyVer(version: string): string {
  return /\d+\.\d+\.\d+/.exec(version)?.[0] ?? '';
}

export function _zvWnPaint(): void {
  const [card, slide] = [document.getElementById('zvWnCard'), _zvWnSlides[_zvWnIx]];
  if (!card || !slide) return;
  const isLast = _zvWnIx === _zvWnSlides.length - 1;
  card.innerHTML = html`${icon(slide.icon, 28)}<h3>${slide.title}</h3><p>${slide.text}</p>
    <div class="acts">
      <span class="num muted grow">${_zvWnIx + 1} / ${_zvWnSlides.length}</span>
      ${button({ label: 'Back', disabled: _zvWnIx === 0, press: call('_zvWnStep', -1) })}
      ${button({ label: isLast ? 'Done' : 'Next', kind: 'primary', press: isLast ? call('_zvWhatsNewDismiss') : call('_zvWnStep', 1), more: { id: 'zvWnNext' } })}
    </div>`.text;
  document.getElementById('zvWnNext')?.focus();
}

export function _zvWnStep(step: number): void {
  if (!_zvWnSlides[_zvWnIx + step]) return;
  _zvWnIx += step;
  _zvWnPaint();
}

export function _zvWnKeys(press: KeyboardEvent): void {
  const step = { ArrowRight: 1, ArrowLeft: -1 }[press.key];
  if (!step) return;
  press.stopPropagation();
  _zvWnStep(step);
}

export function _zvWhatsNewDismiss(): void {
  document.querySelector<HTMLDialogElement>('#zvWhatsNew')?.close();
}

// Who closed it in one window has seen it in all.
addEventListener('storage', ({ key }) => {
  if (key === seenKey && wasSeen(_zvWnVer)) _zvWhatsNewDismiss();
});

/** Shows the deck of a release, else the newest. */
export async function _zvWhatsNewShow(_force?: boolean, release?: string): Promise<void> {
  const wanted = release || _zvWnKeyVer(await runningVersion());
  _zvWnVer = slidesOf(wanted).length ? wanted : (Object.keys(WHATS_NEW).at(-1) ?? '');
  _zvWnSlides = slidesOf(_zvWnVer);
  _zvWnIx = 0;
  if (!_zvWnSlides.length) return;
  document.getElementById('zvWhatsNew')?.remove();
  const screen = openDialog({
    id: 'zvWhatsNew',
    title: `What’s new in ${_zvWnVer}`,
    width: 540,
    body: html`<div id="zvWnCard" aria-live="polite"></div>`,
    closed() {
      keep(seenKey, markOf(_zvWnVer));
      setTimeout(() => on._zvSetupWhenFree(0), 500);
    },
  });
  screen.addEventListener('click', ({ target }) => target === screen && screen.close());
  screen.addEventListener('keydown', _zvWnKeys);
  _zvWnPaint();
}

/** Shows what is new once for each release, to those who used the app before it. */
export async function _zvWhatsNewMaybe(): Promise<void> {
  const key = _zvWnKeyVer(await runningVersion());
  if (!slidesOf(key).length) return;
  // An install whose setup is still to come is fresh: nothing is new to it.
  if (await on._zvSetupShouldShow()) keep(seenKey, markOf(key));
  else if (!wasSeen(key)) await _zvWhatsNewShow(false, key);
}
