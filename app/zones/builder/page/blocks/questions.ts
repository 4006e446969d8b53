// Texts that the AI can draft, the seller's own questions and answers, and the questions that the reader answers.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { gliding } from '#core/page/gliding.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, iconButton, textArea } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { Block, BlockRow } from '#zones/hub/shared/blocks.ts';
import { _qfMerge } from '#zones/hub/shared/quote-fields.ts';
import { kindLabels } from '#zones/hub/shared/tabs.ts';
import { aiFill } from '../../shared/ai-fill.ts';
import { _rbId } from '../../shared/blocks.ts';
import { editors } from '../kinds.ts';
import { _rbFind, _roomBlocks, _roomState, byId, cardOf, editBlock, openEditor, tell } from '../state.ts';
import { formatter } from './formatter.ts';

const draftLabel = '✨ AI fill';
const scrollAfterMs = 60;

/** What the latest draft of each block took the place of. */
const replaced = new Map<string, string>();

export function _rbAiUndo(id: string): void {
  editBlock(id, (block) => (block.body = replaced.get(id) ?? block.body));
}

export async function _rbAiFill(id: string, pressed: HTMLButtonElement): Promise<void> {
  const block = _rbFind(id);
  if (!block) return;
  const { companyId: entityId, entityType } = _roomState;
  const before = block.body ?? '';
  const done = atWork(pressed, '✨ Drafting…');
  const productProfile = byId<HTMLTextAreaElement>('roomProduct')?.value ?? '';
  const answer = await ask(aiFill, { entityType, entityId, role: block.role ?? '', topic: block.title ?? '', productProfile });
  // What was written while it drafted stays, above the draft.
  const withDraft = ({ body = '' }: Block): string =>
    [...(body === before ? [] : [body]), answer.ok ? (answer.text ?? '') : ''].join('\n\n');
  const now = _rbFind(id);
  if (answer.ok && now) {
    if (before.trim() && now.body === before) {
      replaced.set(id, before);
      const title = 'The draft took the place of your text';
      on.showToast({ kind: 'info', title, actionLabel: 'Undo', onclickJs: call('_rbAiUndo', id), duration: 9000 });
    }
    return editBlock(id, (one) => (one.body = withDraft(one)));
  }
  if (!answer.ok) tell('error', 'AI fill', answer.error || 'AI failed');
  done();
}

const drafted = (id: string): Html => button({ label: draftLabel, small: true, kind: 'quiet', press: call('_rbAiFill', id, element) });

editors.set('overview', { draw: ({ body }, id) => formatter({ id, field: 'body', label: 'Text', text: body, end: drafted(id) }) });
editors.set('section', {
  draw: (
    { body, role },
    id,
  ) => html`${field({ label: 'For whom', value: role, input: call('_rbSet', id, 'role', value), more: { placeholder: 'A role, such as Finance director' } })}
    ${formatter({ id, field: 'body', label: 'Text', text: body, end: drafted(id) })}`,
});

/** The seller asks here, and does not answer. */
export function _rbQaIsOpen({ q = '', a = '' }: BlockRow): boolean {
  return q.trim() !== '' && a.trim() === '';
}

export function _rbQaOpen({ rows = [] }: Block): BlockRow[] {
  return rows.filter(_rbQaIsOpen);
}

export function _rbQaNoteHtml(block: Block): Html {
  const { length } = _rbQaOpen(block);
  if (!length) return html``;
  return html`<p class="sm soon">${counted(length, 'question')} without an answer. Do you want to ask your reader?
    ${button({ label: 'Ask them these instead', small: true, kind: 'line', press: call('_rbQaMove', block.id ?? '') })}</p>`;
}

export function _rbQaLive(id: string): void {
  const block = _rbFind(id);
  const note = byId<HTMLElement>(`rbQaNote_${id}`);
  if (!block || !note) return;
  note.innerHTML = _rbQaNoteHtml(block).text;
  for (const [at, row] of (block.rows ?? []).entries()) {
    byId<HTMLElement>(`rbQaRow_${id}_${at}`)?.classList.toggle('rb-asks', _rbQaIsOpen(row));
    const hint = byId<HTMLElement>(`rbQaHint_${id}_${at}`);
    if (hint) hint.hidden = !_rbQaIsOpen(row);
  }
}

export function _rbQaType(id: string, at: number, name: 'q' | 'a', typed: string): void {
  on._rbRow(id, at, name, typed);
  _rbQaLive(id);
}

/** Brings a form that was published, and so holds its questions apart, back to the lines in which it is written. */
export function _rbFormLines(block: Block): void {
  const { fields, groups, body } = block;
  if (!fields) return;
  if (!body?.trim())
    block.body = _qfMerge(
      fields.map((one) => (typeof one === 'string' ? one : (one.label ?? ''))),
      groups,
    ).join('\n');
  delete block.fields;
  delete block.groups;
}

/** Questions without an answer are for the reader: they go into the zone's form. */
export function _rbQaMove(id: string): void {
  const block = _rbFind(id);
  const moved = block ? _rbQaOpen(block) : [];
  if (!block || !moved.length) return;
  block.rows = block.rows?.filter((row) => !_rbQaIsOpen(row));
  let form = _roomBlocks.find(({ kind, hidden }) => kind === 'form' && !hidden);
  if (!form) {
    form = { id: _rbId(), kind: 'form', title: kindLabels['form'] ?? 'Ask them', audIds: [], body: '' };
    _roomBlocks.splice(_roomBlocks.indexOf(block) + 1, 0, form);
  }
  _rbFormLines(form);
  const before = form.body?.trimEnd();
  form.body = [...(before ? [before] : []), ...moved.map(({ q = '' }) => q.trim())].join('\n');
  const { id: formId = '', title } = form;
  openEditor(formId);
  on._rbRender();
  tell(
    'success',
    `Moved to “${title || 'Ask them'}”`,
    `${counted(moved.length, 'question')} they answer on the page. What they send back lands on the record.`,
  );
  setTimeout(() => cardOf(formId)?.scrollIntoView({ behavior: gliding(), block: 'center' }), scrollAfterMs);
}

function answered(id: string, row: BlockRow, at: number): Html {
  const isOpen = _rbQaIsOpen(row);
  return html`<div class="rb-row${isOpen && ' rb-asks'}" id="rbQaRow_${id}_${at}"><div class="grow">
      ${field({ label: 'Question', value: row.q, input: call('_rbQaType', id, at, 'q', value) })}
      ${textArea({ label: 'Answer', over: true, rows: 2, value: row.a, input: call('_rbQaType', id, at, 'a', value) })}
      <p class="sm soon" id="rbQaHint_${id}_${at}" ${!isOpen && 'hidden'}>No answer yet: your reader would see the question alone.</p></div>
    ${iconButton({ label: 'Remove row', icon: 'close', small: true, press: call('_rbRowDel', id, at) })}</div>`;
}

editors.set('qa', {
  draw: (
    block,
    id,
  ) => html`<div id="rbQaNote_${id}">${_rbQaNoteHtml(block)}</div>${(block.rows ?? []).map((row, at) => answered(id, row, at))}
    <p class="hint">New questions the prospect asks appear under “Questions & answers” below — answer there and they publish into this block.</p>
    ${button({ label: '+ Add Q&A', small: true, press: call('_rbRowAdd', id, { q: '', a: '' }) })}`,
});
editors.set('form', {
  draw: (block, id) => {
    _rbFormLines(block);
    const placeholder = 'How many seats do you need?\nWho signs off on security?';
    return html`${field({ label: 'Lead-in', value: block.note, input: call('_rbSet', id, 'note', value) })}
      ${textArea({ label: 'Questions', over: true, rows: 5, value: block.body, input: call('_rbSet', id, 'body', value), more: { placeholder } })}
      <p class="hint">Each line is a question with a box for their answer; a line starting “## ” is a heading. What they send back lands on the record.</p>`;
  },
});
