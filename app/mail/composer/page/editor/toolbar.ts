import { call, element, event } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { icon, iconButton, type IconKey } from '#core/page/kit.ts';
import { _rteFormat, sourceOf } from './commands.ts';
import { byId } from './dom.ts';
import { _emailVarDropdownHtml } from './variables.ts';

/** A button that leaves the editor its selection. */
export function tool(label: string, mark: IconKey, press: Call): Html {
  return iconButton({ label, icon: mark, small: true, press, more: { onmousedown: call('_rteKeepFocus', event) } });
}

const formats = { p: 'Paragraph', h1: 'Large heading', h2: 'Heading', h3: 'Small heading', blockquote: 'Quote', pre: 'Code' };

export function _rteFormatPicked(picker: HTMLSelectElement, editorId: string): void {
  const tag = picker.value;
  picker.value = '';
  _rteFormat(editorId, tag);
}

/** The buttons that every editor has. */
export function formatTools(editorId: string): Html {
  const command = (label: string, mark: IconKey, name: string): Html => tool(label, mark, call('_rteCmd', editorId, name));
  return html`<select class="rte-select" aria-label="Text style" onchange="${call('_rteFormatPicked', element, editorId)}">
      <option value="">Style</option>${Object.entries(formats).map(([tag, label]) => html`<option value="${tag}">${label}</option>`)}
    </select>
    ${command('Bold', 'bold', 'bold')}${command('Italic', 'italic', 'italic')}${command('Underline', 'underline', 'underline')}
    ${command('Bulleted list', 'list', 'insertUnorderedList')}${command('Numbered list', 'steps', 'insertOrderedList')}
    ${tool('Text color', 'palette', call('_rteColorPick', event, false))}${tool('Highlight', 'pencil', call('_rteColorPick', event, true))}
    ${command('Clear formatting', 'ban', 'removeFormat')}`;
}

export interface EditorOptions {
  id: string;
  label: string;
  /** The id of the frame around toolbar and editor. */
  wrapId?: string;
  /** `button`: the toolbar switches to the HTML source. `apart`: the form shows the source itself, by `_rteSourceHtml`. */
  source: 'button' | 'apart';
  /** A right-click offers every variable, not only the usual ones. */
  allVariables?: boolean;
  /** Files can be picked; they are kept in `_rteAttachments`. */
  files?: boolean;
}

/** The textarea that holds an editor's HTML. */
export function _rteSourceHtml(editorId: string): Html {
  const own = { id: sourceOf(editorId), class: 'rte-source', 'aria-label': 'HTML source', spellcheck: 'false', hidden: true };
  return html`<textarea${attributes({ ...own, oninput: call('_rteSourceEdited', editorId) })}></textarea>`;
}

const chipListOf = (textareaId: string): string =>
  textareaId.includes('Oneoff') ? textareaId.replace('OneoffHtml', 'OneoffAttachList') : 'fuBodyAttachList';

/** An editor for mail with merge tokens. Each change in it is told to the form around it as the event `rte-change`. */
export function _rteEditorHtml({ id, label, wrapId, source, allVariables, files }: EditorOptions): Html {
  const textarea = sourceOf(id);
  const body = {
    id,
    class: 'rte-body',
    contenteditable: 'true',
    role: 'textbox',
    'aria-multiline': 'true',
    'aria-label': label,
    oninput: call('_rteEdited', id),
    oncontextmenu: call(allVariables ? '_rteVarMenuAt' : '_rteCtxMenu', event, id, textarea),
  };
  const picker = html`<label class="btn icon small" title="Attach files">${icon('paperclip', 's')}
    <input class="unseen" type="file" multiple aria-label="Attach files" onchange="${call('_rteAddAttachments', textarea, element)}" /></label>`;
  return html`<div${attributes({ id: wrapId, class: 'rte-wrap' })}>
    <div class="rte-toolbar">
      ${formatTools(id)}${tool('Link', 'link', call('_rteInsertLink', id))}${tool('Image', 'image', call('_rteInsertImage', id))}
      ${files && picker}${source === 'button' && tool('HTML source', 'code', call('_rteToggleCode', id, textarea))}
      <span class="grow"></span>${_emailVarDropdownHtml(id, textarea)}
    </div>
    <div${attributes(body)}></div>
    ${source === 'button' && _rteSourceHtml(id)}${files && html`<div id="${chipListOf(textarea)}" class="file-chips" hidden></div>`}
  </div>`;
}

/** The files picked in each editor, by the id of its textarea. */
export const _rteAttachments: { [textareaId: string]: File[] } = {};

const megabyte = 1024 * 1024;
const sizeOf = (bytes: number): string => (bytes > megabyte ? `${(bytes / megabyte).toFixed(1)}MB` : `${Math.round(bytes / 1024)}KB`);

/** Makes these the files of an editor. */
export function _rteSetAttachments(textareaId: string, files: File[]): void {
  _rteAttachments[textareaId] = files;
  const chips = byId(chipListOf(textareaId));
  if (!chips) return;
  const chip = ({ name, size }: File, at: number): Html =>
    html`<span class="rte-attach-chip">${icon('paperclip', 'xs')}<span class="cut">${name}</span><span class="num muted">(${sizeOf(size)})</span>
      ${iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_rteRemoveAttachment', textareaId, at) })}</span>`;
  chips.innerHTML = html`${files.map(chip)}`.text;
  chips.hidden = !files.length;
}

export function _rteAddAttachments(textareaId: string, input: HTMLInputElement): void {
  if (input.files?.length) _rteSetAttachments(textareaId, [...(_rteAttachments[textareaId] ?? []), ...input.files]);
  input.value = '';
}

export function _rteRemoveAttachment(textareaId: string, index: number): void {
  _rteSetAttachments(textareaId, _rteAttachments[textareaId]?.toSpliced(index, 1) ?? []);
}
