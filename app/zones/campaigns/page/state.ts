/** The window of a zone's series: what it shows at this moment, and how its views speak to the user. */
import { isTypedIn } from '#core/page/changed-fields.ts';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { showConfirm } from '#core/page/questions.ts';
import type { Preview, Setup } from '../shared/campaign.ts';

export interface WindowState {
  id: string;
  setup?: Setup | undefined;
  error: string;
  /** A second action waits for the first. */
  busy: boolean;
  /** The first press of an automatic start was made. */
  armed: boolean;
  /** The choices of a running series are being changed. */
  changing: boolean;
  /** `listTop` is how far down the list stood when the mail was opened. */
  mail?: { ref: string; key: string; preview: Preview; editing: boolean; listTop: number } | undefined;
}
export const state: WindowState = { id: '', error: '', busy: false, armed: false, changing: false };

let drawer = (): void => {};
export const drawWith = (work: () => void): void => void (drawer = work);
export const draw = (): void => drawer();

/** Shows what an answer brought; where something is typed or chosen meanwhile, the way back does. */
export function drawAnswer(): void {
  if (!state.mail?.editing && !state.changing) draw();
}

/** Whether the mail or the choices that show were typed in. Choices from which a series is being written are not lost. */
export function isTyped(): boolean {
  const [dialog, words] = [document.getElementById('zvZcModal'), document.getElementById('zvZcWords')];
  return words?.dataset['typed'] === '1' || (!state.busy && dialog !== null && isTypedIn(dialog));
}

/** Whether what is typed may go. */
export const mayLeave = async (): Promise<boolean> =>
  !isTyped() || (await showConfirm('Discard what you typed?', ['It is not saved yet.'], 'Discard'));

export const byId = <Found extends HTMLElement = HTMLInputElement>(id: string): Found | null => document.getElementById(id) as Found | null;

export const failed = (error = ''): unknown => on.showToast({ kind: 'error', title: 'Email series', msg: error || 'That did not work.' });

/** Says it beside the window's buttons. */
export function note(words: string | Html): void {
  const line = byId('zvZcNote');
  if (line) line.innerHTML = html`${words}`.text;
}
