/** The questions about a home, as its agent answers them. What is typed stands beside what buyers ask meanwhile. */
import { ask } from '#core/page/ask.ts';
import { drawInto, say } from '#core/page/form-lines.ts';
import { call, checked, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, iconButton, pill, row, textArea } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { _lfqNorm, saveFaq } from '../../shared/faq.ts';
import type { HomeQuestion } from '../../shared/home-records.ts';

export { _lfqNorm };

/** By listing, as last loaded or saved. */
export const _lfqState: { [listingId: string]: HomeQuestion[] } = {};

interface Edits {
  /** What was typed, by the row's key; those of new rows begin with a plus. */
  typed: { [key: string]: HomeQuestion };
  removed: string[];
}
const unsaved = new Map<string, Edits>();
const keyOf = ({ key = '', q = '' }: HomeQuestion): string => key || _lfqNorm(q);

/** The rows as the agent has edited them. */
export function _lfqRows(id: string): HomeQuestion[] {
  const { typed = {}, removed = [] } = unsaved.get(id) ?? {};
  const stored = (_lfqState[id] ?? []).map((row) => ({ ...row, key: keyOf(row) }));
  const added = Object.values(typed).filter(({ key = '' }) => key.startsWith('+'));
  return [...stored.filter(({ key }) => !removed.includes(key)).map((row) => typed[row.key] ?? row), ...added];
}

function edit(id: string, change: (edits: Edits) => Edits): void {
  unsaved.set(id, change(unsaved.get(id) ?? { typed: {}, removed: [] }));
  document.getElementById(`lfqSave_${id}`)?.removeAttribute('disabled');
}

export function _lfqType(id: string, key: string, name: 'q' | 'a' | 'public', text: string | boolean): void {
  const row = _lfqRows(id).find((one) => one.key === key);
  if (row) edit(id, ({ typed, removed }) => ({ typed: { ...typed, [key]: { ...row, [name]: text } }, removed }));
}

export function _lfqAdd(type: string, id: string): void {
  const key = `+${Date.now()}`;
  edit(id, ({ typed, removed }) => ({ typed: { ...typed, [key]: { key, q: '', a: '', public: true, source: 'agent' } }, removed }));
  open.add(id + key);
  _lfqRepaint(type, id);
  document.querySelector<HTMLInputElement>(`[data-lfq="${key}"] input`)?.focus();
}

export function _lfqDrop(type: string, id: string, key: string): void {
  edit(id, ({ typed, removed }) => ({
    typed: Object.fromEntries(Object.entries(typed).filter(([own]) => own !== key)),
    removed: key.startsWith('+') ? removed : [...removed, key],
  }));
  _lfqRepaint(type, id);
}

/** The questions whose form is open, by listing and key. */
const open = new Set<string>();

export function _lfqOpen(type: string, id: string, key: string): void {
  if (!open.delete(id + key)) open.add(id + key);
  _lfqRepaint(type, id);
  document.querySelector<HTMLTextAreaElement>(`[data-lfq="${CSS.escape(key)}"] textarea`)?.focus();
}

function rowHtml(type: string, id: string, given: HomeQuestion): Html {
  const { key = '', q = '', a = '', public: isPublic = false, source, asked = 0 } = given;
  const isOpen = open.has(id + key);
  const from = source === 'buyer' ? `Asked by a buyer${asked > 1 ? `, ${asked} times` : ''}` : '';
  const state = !a.trim() ? pill('To answer', 'amber') : isPublic ? pill('Public', 'green') : pill('Only you', 'muted');
  const press = call('_lfqOpen', type, id, key);
  // A question out of a mail may go over several lines, which a field would run together.
  const inOneLine = q.replaceAll(/\s+/g, ' ');
  const form =
    isOpen &&
    html`<div class="form">
        ${field({ label: 'Question', over: true, full: true, value: inOneLine, input: call('_lfqType', id, key, 'q', value), more: { maxlength: 300 } })}
        ${textArea({ label: 'Answer', over: true, value: a, input: call('_lfqType', id, key, 'a', value), more: { maxlength: 1000 } })}
      </div>
      <div class="lfq-foot">${checkbox({ label: 'Public', checked: isPublic, change: call('_lfqType', id, key, 'public', checked) })}
        <span class="muted cut">${isPublic ? 'Shows on buyers’ pages once it is answered' : 'Only you read it'}</span><span class="grow"></span>
        ${iconButton({ label: `Remove: ${q || 'this question'}`, icon: 'close', small: true, press: call('_lfqDrop', type, id, key) })}</div>`;
  return html`<div data-lfq="${key}">
    ${row({ title: q || 'A new question', detail: a || from || 'Not answered yet', press, actions: state, more: { 'aria-expanded': String(isOpen) } })}${form}
  </div>`;
}

function faqHtml(type: string, id: string): Html {
  const rows = _lfqRows(id);
  return html`${rows.length ? rows.map((row) => rowHtml(type, id, row)) : empty({ text: 'No question yet. What buyers ask on their pages lands here.' })}
    <div class="card-foot">${button({ label: 'Add a question', icon: 'plus', small: true, press: call('_lfqAdd', type, id) })}
      <span id="lfqMsg_${id}" class="muted" role="status"></span><span class="grow"></span>
      ${button({ label: 'Save', kind: 'line', small: true, press: call('_lfqSave', type, id, element), disabled: !unsaved.has(id), more: { id: `lfqSave_${id}` } })}</div>`;
}

export function _lfqRepaint(type: string, id: string): void {
  drawInto(`lfq_${id}`, faqHtml(type, id));
}

export function drawFaq(type: string, id: string, faq: readonly HomeQuestion[] = []): Html {
  _lfqState[id] = faq.filter((row) => row?.q).map((row) => ({ ...row }));
  return html`<div id="lfq_${id}">${faqHtml(type, id)}</div>`;
}

export async function _lfqSave(type: string, id: string, pressed: HTMLButtonElement): Promise<void> {
  const sent = unsaved.get(id) ?? { typed: {}, removed: [] };
  const rows = Object.values(sent.typed).map(({ key = '', q, a, public: isPublic, source }) => ({
    ...(!key.startsWith('+') && { key }),
    q: q ?? '',
    a: a ?? '',
    public: isPublic === true,
    source: source ?? 'agent',
  }));
  pressed.disabled = true;
  say(`lfqMsg_${id}`, 'Saving…');
  const answer = await ask(saveFaq, { id, rows, removed: sent.removed });
  say(`lfqMsg_${id}`, '');
  pressed.disabled = false;
  if (!answer.ok) return on._bzFail('Could not save the FAQ', answer.error || 'could not save');
  _lfqState[id] = answer.faq.map((row) => ({ ...row }));
  // What was typed while it was being saved waits for the next time, and so does an answer that lacks its question.
  const now = unsaved.get(id);
  const lacksQuestion = ({ key = '', q = '', a = '' }: HomeQuestion): boolean => key.startsWith('+') && !q.trim() && a.trim() !== '';
  const later = Object.entries(now?.typed ?? {}).filter(([key, row]) => sent.typed[key] !== row || lacksQuestion(row));
  const removed = (now?.removed ?? []).filter((key) => !sent.removed.includes(key));
  if (later.length || removed.length) unsaved.set(id, { typed: Object.fromEntries(later), removed });
  else unsaved.delete(id);
  for (const [key, row] of Object.entries(sent.typed)) if (!lacksQuestion(row)) open.delete(id + key);
  _lfqRepaint(type, id);
  const shown = answer.faq.filter((row) => row.public).length;
  const msg = `${shown} public — on every Rudi Zadu that lists this home from its next Update.`;
  showToast({ kind: 'success', title: 'FAQ saved', msg });
}
