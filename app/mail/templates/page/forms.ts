/** What the dialogs of templates have in common. */
import { cleanHtml } from '#core/page/clean-html.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { type Choice, type DialogOptions, openDialog } from '#core/page/kit.ts';
import { on } from '#core/page/handlers.ts';
import { keepsTyped, showConfirm } from '#core/page/questions.ts';
import { rewrite } from '#core/page/rewrite.ts';

export function byId<Type extends HTMLElement = HTMLElement>(id: string): Type | null {
  return document.getElementById(id) as Type | null;
}

export const valueOf = (id: string): string => byId<HTMLInputElement>(id)?.value ?? '';

export function setValue(id: string, value = ''): void {
  const control = byId<HTMLInputElement>(id);
  if (control) control.value = value;
}

export const textIn = (editorId: string): string => byId(editorId)?.textContent.trim() ?? '';
/** The text that each editor was last filled with for the user. */
const filledWith = new Map<string, string>();

export function fillEditor(id: string, content: string): void {
  on._rteSetHtml(id, content);
  filledWith.set(id, textIn(id));
}

/** Some HTML as plain text, with an empty line between its paragraphs. */
export const plainText = (content: string): string => on._zvHtmlToPlain(content.replace(/<\/p>/gi, '</p><br>'));

/** Whether a template would take the place of what the user wrote; `mayReplace` asks then. */
export const holdsOwnText = (editorId: string): boolean => !['', filledWith.get(editorId)].includes(textIn(editorId));
export const mayReplace = (line = 'The template takes the place of your text.'): Promise<boolean> =>
  showConfirm('Replace what you typed?', [line], 'Replace');

export function closeForm(id: string): void {
  const dialog = byId<HTMLDialogElement>(id);
  dialog?.close();
  // At once, for the ids inside it are used again by the next one.
  dialog?.querySelector('form')?.remove();
}

/** A dialog of which there is one at a time. Enter never closes it, and Escape asks while something is typed. */
export function openForm(options: DialogOptions & { id: string }, isTyped: () => boolean = () => false): HTMLDialogElement {
  closeForm(options.id);
  const dialog = openDialog(options);
  dialog.classList.add('writing-dialog');
  dialog.addEventListener('submit', (sent) => sent.preventDefault());
  keepsTyped(dialog, isTyped);
  return dialog;
}

/** Gives a picker other options; its choice stays where it is still among them. */
export function setChoices(id: string, none: string, choices: readonly Choice[]): void {
  const picker = byId<HTMLSelectElement>(id);
  if (!picker) return;
  const option = ({ value, label }: Choice): Html =>
    html`<option${attributes({ value, selected: value === picker.value })}>${label}</option>`;
  rewrite(picker, html`${[{ value: '', label: none }, ...choices].map(option)}`);
}

/** The white sheet on which a mail is previewed. */
export const sheet = (id: string, isHidden = false): Html =>
  html`<div id="${id}" class="template-sheet" role="group" aria-label="Preview" tabindex="0" ${isHidden && 'hidden'}></div>`;

/** Templates come from colleagues too, so nothing of one enters the page but through the cleaner. */
export function showOnSheet(id: string, content: string, whenBlank = '—'): void {
  const place = byId(id);
  if (place) place.innerHTML = content.trim() ? cleanHtml(content).text : html`<span class="blank">${whenBlank}</span>`.text;
}

/** Changes the words of some HTML, and nothing that stands inside a tag. */
export function inWords(content: string, change: (words: string) => string): string {
  return content.replace(/(<[^>]*>)|[^<]+/g, (piece, tag: string | undefined) => tag ?? change(piece));
}

export const marked = (words: string | Html, title = ''): string =>
  html`<span title="${title}" style="background:#fff3c4;border-radius:3px;padding:0 2px">${words}</span>`.text;

export const statusLine = (id: string): Html => html`<div class="template-status"><p id="${id}" role="status"></p></div>`;

/** Tabs that switch the panes of a form without drawing them anew, so that what is typed in each stays. */
export function tabRow(label: string, look: 'keys' | 'caps', tabs: [id: string, label: string, press: Call][]): Html {
  const tab = ([id, words, press]: (typeof tabs)[number]): Html =>
    html`<button type="button" role="tab" id="${id}" class="${look === 'keys' ? 'ed-page-tab' : 'cap'}" onclick="${press}">${words}</button>`;
  return html`<div class="tabs ${look} template-tabs" role="tablist" aria-label="${label}">${tabs.map(tab)}</div>`;
}

export function markTabs(chosenId: string): void {
  for (const tab of byId(chosenId)?.parentElement?.querySelectorAll<HTMLElement>('[role=tab]') ?? []) {
    const isOn = tab.id === chosenId;
    tab.classList.toggle(tab.classList.contains('cap') ? 'on' : 'ed-tab-on', isOn);
    Object.assign(tab, { ariaSelected: String(isOn), tabIndex: isOn ? 0 : -1 });
  }
}
