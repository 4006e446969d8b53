/** The window in which postcards are made for a print shop. */
import { ask } from '#core/page/ask.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { onPressBeside, openDialog } from '#core/page/kit.ts';
import { closeOrAsk, keepsTyped } from '#core/page/questions.ts';
import { buildMailer, mailerOptions, previewMailer, revealMailer } from '../../shared/postcard.ts';
import { madeHtml, recentHtml, sideHtml, windowHtml } from './draw.ts';
import { _mlrBody, _mlrState as S, type EditedMailing, firstSpec } from './state.ts';
import './postcards.css';

interface Seed {
  listingId?: string;
  key?: string;
}
const windowId = 'mlrOv';
const mostRecent = 8;
let seed: Seed = {};
/** Words stand in the window that no card was made with. */
let isTyped = false;

const opened = (): HTMLDialogElement | null => document.querySelector<HTMLDialogElement>(`#${windowId}`);
const fail = (msg: string): void => void on.showToast({ kind: 'error', title: 'Postcard', msg });

export const _mlrClose = (): void => opened()?.close();

/** Words of the card that the user leaves empty show in their fields. */
function showDefaults(): void {
  for (const key of ['headline', 'message'] as const) {
    const box = document.getElementById(`mlr_${key}`) as HTMLInputElement | null;
    if (box) box.placeholder = S.prev?.defaults[key] ?? '';
  }
}
export function _mlrPaintSide(): void {
  const card = document.querySelector('#mlrSide > .card-shown');
  if (card && S.busy === 'preview' && S.prev) {
    // Drawn anew, the card would be blank for a moment.
    card.classList.add('old');
    card.setAttribute('aria-busy', 'true');
    return;
  }
  drawInto('mlrSide', sideHtml());
  showDefaults();
}
export function _mlrPaint(): void {
  const focusAgain = rememberFocus();
  drawInto('mlrBox', windowHtml());
  showDefaults();
  focusAgain(opened() ?? document);
}

/** Opens the window, for a listing or an area where one is given. */
export async function _mlrOpen(given: Seed = {}): Promise<void> {
  _mlrClose();
  Object.assign(S, { opts: null, spec: null, prev: null, built: null, busy: '', err: '', note: '' });
  seed = given;
  isTyped = false;
  const dialog = openDialog({ id: windowId, title: 'Postcards', width: 1100, body: html`<div id="mlrBox"></div>` });
  dialog.addEventListener(
    'input',
    ({ target }) => (isTyped ||= target instanceof HTMLTextAreaElement || (target as Element).id === 'mlr_headline'),
  );
  keepsTyped(dialog, () => isTyped);
  onPressBeside(dialog, () => closeOrAsk(dialog, isTyped));
  await _mlrAgain();
}

/** Reads what can be mailed, and begins with what the window was opened for. */
export async function _mlrAgain(): Promise<void> {
  const dialog = opened();
  S.err = '';
  _mlrPaint();
  const answer = await ask(mailerOptions, {});
  if (opened() !== dialog || !dialog) return;
  if (answer.ok) {
    S.opts = answer;
    S.spec = firstSpec(answer, seed);
  } else S.err = answer.error || 'could not read what can be mailed';
  _mlrPaint();
  document.getElementById('mlr_kind')?.focus();
  if (S.opts?.sources.length) await _mlrPreview();
}

/** Writes one choice and shows the card as it is then. */
export async function _mlrSet<Key extends keyof EditedMailing>(key: Key, value: EditedMailing[Key], repaint = true): Promise<void> {
  const { spec, opts } = S;
  if (!spec) return;
  spec[key] = value;
  if (spec.kind === 'market') {
    if (spec.mode === 'around') spec.mode = 'area';
  } else if (key === 'kind' && !opts?.listings.some(({ id }) => id === spec.listingId)) spec.listingId = opts?.listings[0]?.id ?? '';
  if (repaint) _mlrPaint();
  await _mlrPreview();
}

export async function _mlrPreview(): Promise<void> {
  const { spec } = S;
  if (!spec) return;
  const asked = (S.seq += 1);
  S.note = '';
  if (spec.mode === 'zip' && !/^\d{5}$/.test(spec.zip.trim())) {
    const note = 'Type the zip the cards go to — a whole county is far more than one mailing.';
    Object.assign(S, { prev: null, err: '', busy: '', note });
    return _mlrPaintSide();
  }
  Object.assign(S, { busy: 'preview', err: '' });
  _mlrPaintSide();
  const answer = await ask(previewMailer, _mlrBody(spec));
  if (asked !== S.seq) return;
  S.busy = '';
  S.prev = answer.ok ? answer : null;
  if (!answer.ok) S.err = answer.error || 'no preview';
  _mlrPaintSide();
}

/** Makes the files for the print shop. What is typed for the next card meanwhile stays. */
export async function _mlrBuild(pressed: HTMLButtonElement): Promise<void> {
  const { spec, opts } = S;
  if (!spec || !opts || S.building) return;
  const wasTyped = isTyped;
  isTyped = false;
  Object.assign(pressed, { disabled: true, textContent: 'Making the files…' });
  Object.assign(S, { busy: 'build', building: true, built: null });
  drawInto('mlrMade', madeHtml());
  const answer = await ask(buildMailer, _mlrBody(spec));
  Object.assign(S, { busy: '', building: false });
  // The window may have been opened anew, with a button of its own.
  Object.assign(document.getElementById('mlrGo') ?? pressed, { disabled: false, textContent: 'Make the files' });
  if (!answer.ok) {
    isTyped ||= wasTyped;
    return fail(answer.error || 'the files were not made');
  }
  const { mailer } = answer;
  S.built = answer;
  if (S.opts) {
    const others = S.opts.recent.filter(({ id }) => id !== mailer.id);
    S.opts.recent = [mailer, ...others].slice(0, mostRecent);
    drawInto('mlrRecent', recentHtml(S.opts.recent));
  }
  const msg = `${mailer.cards} cards — the PDF and the mailing list are open in Finder.`;
  on.showToast({ kind: 'success', title: 'Postcard ready', msg });
  // The card beside it stands: drawn anew, it would be blank for a moment.
  drawInto('mlrMade', madeHtml());
}

/** Shows the files of a mailing in the file manager. */
export async function _mlrReveal(id: string): Promise<void> {
  const answer = await ask(revealMailer, { id });
  if (!answer.ok) fail(answer.error || 'could not open the folder');
}
