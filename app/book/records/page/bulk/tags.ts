import { ask } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, openDialog } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted, grouped } from '#core/shared/counted.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { bulkTags } from '../../shared/bulk-routes.ts';
import { tagsIn } from '../../shared/tags.ts';
import { _getSelectionForType } from '../grid/selection.ts';
import { loadList, rowsWith } from '../lists/list.ts';

interface TagState {
  type: string;
  ids: string[];
  /** In lower case. */
  remove: { [tag: string]: true };
}
export let _tagState: TagState | null = null;
const mostSuggested = 20;

function input(): HTMLInputElement | null {
  return document.querySelector<HTMLInputElement>('#tagAddInput');
}

/** The tags of some rows, the most used first, each in the way it was first written. */
function tagsOf(rows: readonly AnyRecord[]): string[] {
  const counts = new Map<string, { tag: string; count: number }>();
  for (const tag of rows.flatMap((row) => tagsIn(row['tags']))) {
    const known = counts.get(tag.toLowerCase()) ?? { tag, count: 0 };
    known.count++;
    counts.set(tag.toLowerCase(), known);
  }
  return [...counts.values()].sort((a, b) => b.count - a.count).map(({ tag }) => tag);
}

function chipHtml(tag: string, handler: '_tagSuggest' | '_tagRmToggle'): Html {
  return html`<button type="button" class="chip tag" data-tag="${tag}" onclick="${call(handler, element)}">${tag}</button>`;
}

function bodyOf(own: string[], others: string[]): Html {
  return html`${field({ label: 'Add tags', hint: 'Separate them with commas.', more: { id: 'tagAddInput' } })}
    ${others.length > 0 && html`<div class="tag-row">${others.map((tag) => chipHtml(tag, '_tagSuggest'))}</div>`}
    ${own.length > 0 && html`<h3>On these records: press one to take it off</h3><div class="tag-row">${own.map((tag) => chipHtml(tag, '_tagRmToggle'))}</div>`}
    <p id="tagStatus" class="muted" role="status"></p>`;
}

/** Asks which tags the ticked records get and lose. */
export async function _etOpenTags(type: string): Promise<void> {
  const { ids } = _getSelectionForType(type);
  if (!ids.length) return void showToast('Select some rows first');
  const rows = await rowsWith(type, ['tags']);
  const wanted = new Set(ids);
  const own = tagsOf(rows.filter(({ id }) => wanted.has(id)));
  _tagState = { type, ids, remove: {} };
  openDialog({
    id: 'tagsOverlay',
    title: `Tags of ${grouped(ids.length)} selected`,
    body: bodyOf(
      own,
      tagsOf(rows)
        .filter((tag) => !own.includes(tag))
        .slice(0, mostSuggested),
    ),
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Apply', kind: 'primary', press: call('_tagApply') }),
    ],
  });
}

/** Adds a suggested tag to those typed, unless it is there in other capitals. */
export function _tagSuggest(chip: HTMLElement): void {
  const field = input();
  const tag = chip.dataset['tag'];
  if (!field || !tag) return;
  const typed = tagsIn(field.value);
  if (!typed.some((one) => one.toLowerCase() === tag.toLowerCase())) typed.push(tag);
  field.value = typed.join(', ');
  field.focus();
}

export function _tagRmToggle(chip: HTMLElement): void {
  const tag = chip.dataset['tag']?.toLowerCase();
  if (!_tagState || !tag) return;
  const marked = !_tagState.remove[tag];
  if (marked) _tagState.remove[tag] = true;
  else delete _tagState.remove[tag];
  chip.classList.toggle('leaves', marked);
  chip.ariaPressed = String(marked);
}

export async function _tagApply(): Promise<void> {
  if (!_tagState) return;
  const { type, ids } = _tagState;
  const add = tagsIn(input()?.value);
  const remove = Object.keys(_tagState.remove);
  if (!add.length && !remove.length)
    return void showToast({ kind: 'error', title: 'Nothing to do', msg: 'Type tags to add, or mark tags to remove.' });
  const status = document.getElementById('tagStatus');
  if (status) status.textContent = 'Applying…';
  const answer = isTableName(type) ? await ask(bulkTags, { type, ids, add, remove }) : undefined;
  if (status) status.textContent = '';
  if (!answer?.ok) return void showToast({ kind: 'error', title: 'Tagging failed', msg: answer?.error });
  document.querySelector<HTMLDialogElement>('#tagsOverlay')?.close();
  const changes = `${add.length ? ` · +${add.join(', ')}` : ''}${remove.length ? ` · −${remove.join(', ')}` : ''}`;
  showToast({ kind: 'success', title: 'Tags updated', msg: `${counted(answer.updated, 'record')} updated${changes}` });
  await loadList(type);
}
