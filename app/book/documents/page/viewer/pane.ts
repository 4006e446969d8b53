import { on } from '#core/page/handlers.ts';
import { topmost } from '#core/page/kit/float.ts';
import type { FileEntry } from '../../shared/files.ts';

/** The pane that a document was last shown in. */
export let _zvDocPaneLast: HTMLElement | undefined;
/** The document that it shows; empty once it is closed. */
export let _zvDocPaneDocId = '';

/** What the open page knows of its documents, by their ids. */
export const _entityDocsCache: { [id: string]: { id: string; filename: string; mimeType: string; file?: FileEntry } } = {};

const panes = '[data-zvdocpane]';
const anyPane = `[data-zvviewercard], ${panes}`;

/** A pane is hidden until it is used: what is around it tells whether people could see it. */
function visible(selector: string): HTMLElement | undefined {
  return [...document.querySelectorAll<HTMLElement>(selector)].find((pane) => pane.parentElement?.checkVisibility());
}

/** A card of the page that is there for reading alone; none while a dialog or a card that is open large stands before it. */
export function viewerCard(): HTMLElement | undefined {
  const card = visible('[data-zvviewercard]');
  return card && topmost().contains(card) ? card : undefined;
}

function find(host?: Element | null): HTMLElement | null | undefined {
  if (host?.matches('[data-files]')) return host as HTMLElement;
  if (!host && _zvDocPaneLast?.matches('[data-files]') && _zvDocPaneLast.checkVisibility()) return _zvDocPaneLast;
  const viewer = viewerCard();
  if (viewer) return viewer;
  if (host) return host.closest('[data-edkey], .card, dialog')?.querySelector<HTMLElement>(panes);
  return _zvDocPaneLast?.isConnected ? _zvDocPaneLast : undefined;
}

/** The pane that a document opened from `host` belongs in; without a host the one in use. */
export function _zvDocPaneEl(host?: Element | null): HTMLElement | undefined {
  const pane = find(host) ?? visible(panes) ?? document.querySelector<HTMLElement>(panes) ?? document.getElementById('zvDocPane');
  if (pane) _zvDocPaneLast = pane;
  return _zvDocPaneLast;
}

/** What the user marked in the file that a pane shows. A press on a row may mark a word there, which is none of it. */
export function markedText(): string {
  const marked = getSelection();
  return marked?.anchorNode?.parentElement?.closest(anyPane) ? String(marked).trim() : '';
}

function showHint(pane: HTMLElement, shown: boolean): void {
  const hint = pane.parentElement?.querySelector<HTMLElement>('[data-zvviewerhint]');
  if (hint) hint.hidden = !shown;
}

/** Makes room for a document in a pane. */
export function openPane(pane: HTMLElement, docId: string): void {
  _zvDocPaneDocId = docId;
  pane.hidden = false;
  pane.inert = false;
  pane.classList.remove('editing');
  showHint(pane, false);
}

/** Whether something else may take a pane's place: what is written on there goes only with a yes. */
export async function mayLeave(pane: Element | null | undefined): Promise<boolean> {
  if (!pane?.classList.contains('editing')) return true;
  if (!(await on.showConfirm('Discard what you typed?', ['It is not saved yet.'], 'Discard'))) return false;
  pane.classList.remove('editing');
  return true;
}

/** Closes the pane that a button is in. */
export async function _zvDocPaneLeave(inside: Element): Promise<void> {
  if (await mayLeave(inside.closest(anyPane))) _zvDocPaneClose(inside);
}

export function _zvDocPaneClose(inside?: Element | null): void {
  const pane = inside?.closest<HTMLElement>(anyPane) ?? _zvDocPaneEl();
  if (!pane) return;
  pane.hidden = true;
  pane.classList.remove('editing');
  pane.replaceChildren();
  showHint(pane, true);
  _zvDocPaneDocId = '';
}

/** A card that was drawn anew gets back the pane that the user reads in. */
export function keepPane(root: ParentNode, recordId: string): void {
  const last = _zvDocPaneLast;
  if (!last || last.isConnected || !_zvDocPaneDocId) return;
  const name = last.hasAttribute('data-zvviewercard') ? 'data-zvviewercard' : 'data-zvdocpane';
  const fresh = root.querySelector(`[${name}="${CSS.escape(recordId)}"]`);
  if (!fresh || last.getAttribute(name) !== recordId) return;
  fresh.replaceWith(last);
  showHint(last, false);
}
