import { ask } from '#core/page/ask.ts';
import { drawInto, setValue, show } from '#core/page/form-lines.ts';
import { call, element, event } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, field, iconButton, pill, row } from '#core/page/kit.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { accountTypes, type RecordHit, recordSearch } from '#book/search/shared/record-search.ts';

/** Whom the next new task is for. */
export const _actTaskCtx: { companyId?: string; companyName?: string; contactId?: string; contactName?: string; opportunityId?: string } =
  {};

export function taskForField(): Html {
  const clear = iconButton({ label: 'For nobody', icon: 'close', small: true, press: call('_actTaskForClear') });
  const input = call('_actTaskForTyped', element);
  const more = { id: 'actTaskFor', placeholder: 'An account or a person…', onkeydown: call('_actTaskForKey', event) };
  return html`<div id="actTaskForLine">${field({ label: 'For', input, more })}</div>
    <div id="actTaskForChip" class="field" hidden><label>For</label><span id="actTaskForName" class="cut grow"></span>${clear}</div>
    <div id="actTaskForList" role="status" hidden></div>`;
}

function list(content?: Html): void {
  drawInto('actTaskForList', content ?? html``);
  show('actTaskForList', Boolean(content));
}

export function showTaskFor(): void {
  const name = _actTaskCtx.contactName || _actTaskCtx.companyName;
  drawInto('actTaskForName', html`${name}`);
  setValue('actTaskFor', '');
  show('actTaskForChip', Boolean(name));
  show('actTaskForLine', !name);
  _actTaskForSearch('');
}

function hitRow(hit: RecordHit): Html {
  const { entityType, id, company } = hit;
  const [isPerson, shown] = [entityType === 'contact', nameOf(hit)];
  return row({
    mark: pill(isPerson ? 'person' : 'account', 'muted'),
    title: isPerson && company ? `${shown} · ${company}` : shown,
    press: call('_actTaskForPick', entityType, id, shown),
  });
}

let found: RecordHit[] = [];
const nameOf = ({ id, name, companyName, firstName, lastName }: RecordHit): string =>
  name || companyName || [firstName, lastName].filter(Boolean).join(' ') || id;

const finder = typedSearch(
  180,
  async (q) => {
    const answer = await ask(recordSearch, { q, type: `${accountTypes},contact` });
    return answer.ok ? answer.results.slice(0, 8) : [];
  },
  (hits) => {
    found = hits;
    list(hits.length ? html`${hits.map(hitRow)}` : empty({ text: 'Nothing by that name.' }));
  },
);

export function _actTaskForSearch(text: string): void {
  if (text.trim().length >= 2) return finder.search(text.trim());
  finder.cancel();
  list();
}

export function _actTaskForTyped({ value }: HTMLInputElement): void {
  _actTaskForSearch(value);
}

/** Enter takes the first that was found for what is typed; the task is not sent yet. */
export function _actTaskForKey(press: KeyboardEvent): void {
  const text = (press.target as HTMLInputElement).value.trim();
  if (press.key !== 'Enter' || !text) return;
  press.preventDefault();
  const [first] = found;
  if (first && finder.answers(text)) _actTaskForPick(first.entityType, first.id, nameOf(first));
}

function forget(...keys: (keyof typeof _actTaskCtx)[]): void {
  for (const key of keys) delete _actTaskCtx[key];
}

export function _actTaskForPick(type: string, id: string, name: string): void {
  forget('contactId', 'contactName');
  Object.assign(_actTaskCtx, isAccount(type) ? { companyId: id, companyName: name } : { contactId: id, contactName: name });
  showTaskFor();
  // The line that had the focus is hidden now.
  document.getElementById('actTaskDue')?.focus();
}

export function _actTaskForClear(): void {
  forget('companyId', 'companyName', 'contactId', 'contactName', 'opportunityId');
  showTaskFor();
}
