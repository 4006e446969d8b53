/** What the open chooser knows; one chooser at a time in a window. */
import type { CapturedContact } from '../../shared/capture.ts';
import { type AccountRef, type CaptureSuggestion, type PendingCapture, withoutEnds } from '../../shared/selection.ts';

export let _zvSelCapSugg: CaptureSuggestion | undefined;
/** The account under which the chooser files; `isChosen` when the user named it. */
export let _zvSelCapAcct: (AccountRef & { isChosen?: true }) | undefined;
/** What that account says now; without its record where it could not be read. */
export let onFile: { id: string; record?: object } | undefined;
/** The contact whom a captured profile belongs to. */
export let _zvSelCapPerson: (AccountRef & { same?: boolean }) | undefined;
export let _zvSelCapDest = 'account';
/** The people found, in the order of their tick boxes. */
export let _zvSelCapPpl: CapturedContact[] = [];
/** The capture on screen. */
export let shown: PendingCapture | undefined;

export const setSuggestion = (next: typeof _zvSelCapSugg): void => void (_zvSelCapSugg = next);
export const setAccount = (next: typeof _zvSelCapAcct): void => void (_zvSelCapAcct = next);
export const setOnFile = (next: typeof onFile): void => void (onFile = next);
export const setPerson = (next: typeof _zvSelCapPerson): void => void (_zvSelCapPerson = next);
export const setDestination = (next: string): void => void (_zvSelCapDest = next);
export const setPeople = (next: CapturedContact[]): void => void (_zvSelCapPpl = next);

export function begin(capture: PendingCapture | undefined): void {
  [shown, onFile] = [capture, undefined];
  [_zvSelCapSugg, _zvSelCapAcct, _zvSelCapPerson, _zvSelCapDest, _zvSelCapPpl] = [undefined, undefined, undefined, 'account', []];
}

export const modal = (): HTMLDialogElement | null => document.querySelector<HTMLDialogElement>('dialog#zvSelCapModal[open]');
export const find = <Kind extends HTMLElement>(id: string): Kind | null => modal()?.querySelector<Kind>(`#${id}`) ?? null;
export const isTicked = (id: string): boolean => find<HTMLInputElement>(id)?.checked ?? false;
export const valueOf = (id: string): string => find<HTMLInputElement>(id)?.value ?? '';
/** The text as the user left it. */
export const textOf = (): string => withoutEnds(valueOf('zvSelCapText')) || (shown?.text ?? '');
