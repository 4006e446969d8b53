import type { Preview, Setup } from '../shared/campaign.ts';

/** The one window's state. */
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
  mail?: { ref: string; key: string; preview: Preview; editing: boolean } | undefined;
}
export const state: WindowState = { id: '', error: '', busy: false, armed: false, changing: false };

let drawer = (): void => {};
export const drawWith = (work: () => void): void => void (drawer = work);
export const draw = (): void => drawer();

/** Whether the mail that shows was changed and not saved. */
export function isTyped(): boolean {
  const words = document.getElementById('zvZcWords');
  return words?.dataset['typed'] === '1';
}
