/** What the screens of sequences have in common. */
import { cleanHtml } from '#core/page/clean-html.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { openDialog, type Choice, type DialogOptions } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';

export function byId<Type extends HTMLElement = HTMLInputElement>(id: string): Type | null {
  return document.getElementById(id) as Type | null;
}

export function enable(id: string, isEnabled: boolean): void {
  byId(id)?.toggleAttribute('disabled', !isEnabled);
}

export function options(choices: readonly Choice[], chosen = ''): Html {
  return html`${choices.map(({ value, label }) => html`<option${attributes({ value, selected: value === chosen })}>${label}</option>`)}`;
}

export const failed = (title: string, msg: string): void => void showToast({ kind: 'error', title, msg });

/** A dialog that Enter doesn't close, and Escape only after a question while something in it is changed. */
export function openForm(given: DialogOptions & { id: string }, isChanged: () => boolean = () => false): void {
  closeForm(given.id);
  const dialog = openDialog(given);
  dialog.addEventListener('submit', (sent) => sent.preventDefault());
  keepsTyped(dialog, isChanged);
}

/** At once, for the next dialog uses the same ids. */
export function closeForm(id: string): void {
  const dialog = byId<HTMLDialogElement>(id);
  dialog?.close();
  dialog?.querySelector('form')?.remove();
}

export const errorLine = (id: string): Html => html`<p id="${id}" class="late seq-error" role="alert" hidden></p>`;

/** An empty text hides the line. */
export function sayError(id: string, words: string): void {
  Object.assign(byId(id) ?? {}, { textContent: words, hidden: !words });
}

/** A mail as its reader gets it: a white page of its own, in which nothing runs. */
export function mailFrame(content: string, title = 'Preview'): Html {
  const style = 'body{margin:16px;font:14px/1.5 system-ui,sans-serif;color:#222;background:#fff;overflow-wrap:anywhere}img{max-width:100%}';
  const page = `<!doctype html><meta charset="utf-8"><base target="_blank"><style>${style}</style>${cleanHtml(content).text}`;
  return html`<iframe class="seq-frame" title="${title}" sandbox="allow-popups allow-popups-to-escape-sandbox" srcdoc="${page}"></iframe>`;
}

/** The line that says how a page's work goes, with its pulse. */
export function runLine(name: string): Html {
  return html`<p class="seq-run" id="${name}StatusRow" role="status" hidden><i class="pulse" id="${name}Pulse"></i><span id="${name}Status"></span></p>`;
}

export function sayRun(name: string, state: 'running' | 'done' | 'error', words: string | Html): void {
  byId(`${name}StatusRow`)?.removeAttribute('hidden');
  byId(`${name}Pulse`)?.setAttribute('class', `pulse ${state}`);
  drawInto(`${name}Status`, html`${words}`);
}
