// The file picker of a Work Zone: what its chat answers from, or what its page shows.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, field, openDialog } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { holds } from '#core/shared/searched.ts';
import { short } from '#zones/builder/shared/ask/rules.ts';
import { chatDocs, setChatDocs, type Picker, type PickerRow, type Which } from '../../shared/files/chat.ts';
import { byId, tell } from '../tell.ts';
import { follow, title } from './chat-row.ts';

/** With more documents than this, the groups in which nothing is ticked start folded. */
const longList = 24;
const list = (): HTMLElement | null => byId('zvWaDocsList');
const boxesIn = (root: Element | null, more = ''): HTMLInputElement[] => [
  ...(root?.querySelectorAll<HTMLInputElement>(`.zvWaDoc${more}`) ?? []),
];

/** A bare day is meant as it stands, in whichever time zone. */
function dayText(day: string): string {
  const noon = new Date(`${day}T12:00:00`);
  return Number.isNaN(noon.getTime()) ? '' : noon.toLocaleDateString(undefined, { month: 'short', day: 'numeric', year: 'numeric' });
}

function noteOf({ pieces, chars, file }: PickerRow, which: Which): string {
  if (!pieces) return which === 'ask' ? 'no text that it could read' : 'opens in the viewer, no summary';
  const length = `${short(chars)} characters`;
  return which === 'show' && !file ? `${length} · file not on this computer: summary only` : length;
}

function docRow(doc: PickerRow, which: Which): Html {
  const { id, name, ext, at, from, acct, group, on, pieces, chars } = doc;
  const source = { email: 'saved from an email', web: 'from a web page', upload: acct ? 'uploaded' : '' }[from];
  const isLocked = which === 'ask' && !pieces && !on;
  const box = {
    type: 'checkbox',
    class: 'chk zvWaDoc',
    value: id,
    checked: on,
    disabled: isLocked,
    'data-name': name,
    'data-chars': chars,
    'data-pieces': pieces,
    onchange: call('_zvWorkAskDocsCount'),
  };
  return html`<label${attributes({ class: isLocked ? 'wa-doc muted' : 'wa-doc', 'data-find': `${name} ${group}` })}><input${attributes(box)} />
    <span class="grow"><span class="cut">${name}</span><span class="sm muted">${[ext, dayText(at), source].filter(Boolean).join(' · ')}</span></span><span class="sm muted">${noteOf(doc, which)}</span></label>`;
}

function groupsOf({ groups, docs, which }: Picker): Html[] {
  return groups.map((name) => {
    const rows = docs.filter(({ group }) => group === name);
    const isOpen = docs.length <= longList || rows.some(({ on }) => on);
    return html`<details${attributes({ class: 'zvWaGrp', open: isOpen })}><summary><b>${name}</b> <span class="zvWaGrpN sm muted"></span></summary>${rows.map((row) => docRow(row, which))}</details>`;
  });
}

export async function _zvWorkAskDocs(id: string, which: Which): Promise<void> {
  const answer = await ask(chatDocs, { id, which });
  if (!answer.ok) return tell('error', title, answer.error || 'That did not work.');
  const { max, budget, maxPieces, docs } = answer;
  const limits = { id: 'zvWaDocs', 'data-max': max, 'data-budget': budget, 'data-pieces': maxPieces, 'data-show': which === 'show' };
  const none = empty({ text: 'There is no file yet on the accounts of this page, nor on your organization’s shelf.' });
  const dialog = openDialog({
    id: 'wzFiles',
    title: which === 'show' ? 'Documents on the page' : 'Files that the chat answers from',
    width: 640,
    body: html`<div${attributes(limits)}>${field({ label: 'Filter', bare: true, type: 'search', input: call('_zvWorkAskDocsFilter'), more: { id: 'zvWaDocsQ', placeholder: 'Filter by name or account' } })}
      <p id="zvWaDocsN" class="sm muted" role="status"></p><div id="zvWaDocsOn" hidden></div>
      <div id="zvWaDocsList">${docs.length ? groupsOf(answer) : none}</div></div>`,
    actions: html`${button({ label: 'Cancel', press: call('_dialogClose', element) })}${button({ label: 'Save', kind: 'primary', press: call('_zvWorkAskDocsSave', id, which), more: { id: 'zvWaDocsSave' } })}`,
  });
  keepsTyped(dialog, () => boxesIn(dialog).some((box) => box.checked !== box.defaultChecked));
  _zvWorkAskDocsCount();
}

export function _zvWorkAskDocsCount(): void {
  const limits = byId('zvWaDocs')?.dataset;
  if (!limits) return;
  const on = boxesIn(list(), ':checked');
  const sum = (key: 'chars' | 'pieces'): number => on.reduce((total, { dataset }) => total + Number(dataset[key]), 0);
  const [max, budget, chars] = [Number(limits['max']), Number(limits['budget']), sum('chars')];
  const isMany = on.length > max;
  const isOver = isMany || chars > budget || sum('pieces') > Number(limits['pieces']);
  const isShow = limits['show'] !== undefined;
  const text = isShow
    ? `${on.length} of ${max} ticked${isMany ? ' · too many: the last ones will be left out' : ''}`
    : `${on.length} ticked · ${short(chars)} of ${short(budget)} characters${isOver ? ' · too much: the last ones will be left out' : ''}`;
  const line = byId('zvWaDocsN');
  if (line) Object.assign(line, { textContent: text, className: `sm ${(isShow ? isMany : isOver) ? 'soon' : 'muted'}` });
  const strip = byId('zvWaDocsOn');
  if (strip) {
    strip.hidden = !on.length;
    strip.innerHTML = html`<b class="sm">Ticked</b> ${on.map(({ dataset }) => html`<span class="chip">${dataset['name']}</span>`)}`.text;
  }
  for (const group of list()?.querySelectorAll('.zvWaGrp') ?? []) {
    const count = boxesIn(group, ':checked').length;
    const files = counted(boxesIn(group, ':enabled').length, 'file');
    group.querySelector('.zvWaGrpN')?.replaceChildren(count ? `${count} ticked · ${files}` : files);
  }
}

export function _zvWorkAskDocsFilter(): void {
  const wanted = byId<HTMLInputElement>('zvWaDocsQ')?.value.trim() ?? '';
  for (const group of list()?.querySelectorAll<HTMLDetailsElement>('.zvWaGrp') ?? []) {
    const rows = [...group.querySelectorAll<HTMLElement>('.wa-doc')];
    for (const row of rows) row.hidden = !holds(row.dataset['find'] ?? '', wanted);
    group.hidden = rows.every((row) => row.hidden);
    if (wanted && !group.hidden) group.open = true;
  }
}

export async function _zvWorkAskDocsSave(id: string, which: Which): Promise<void> {
  const docs = boxesIn(list(), ':checked').map((box) => box.value);
  const done = atWork(byId<HTMLButtonElement>('zvWaDocsSave'), 'Saving…');
  const answer = await ask(setChatDocs, { id, docs, which });
  done();
  if (!answer.ok) return tell('error', title, answer.error || 'That did not work.');
  byId<HTMLDialogElement>('wzFiles')?.close();
  const isUpdated = await follow(id, answer);
  // More than there is room for were left out.
  const kept = which === 'show' ? answer.showTicked : answer.docsTicked;
  const said = kept ? `${counted(kept, 'file')} ticked.` : 'No files ticked.';
  const next =
    which === 'show'
      ? isUpdated
        ? ' The page is updated.'
        : ' They show after the next Update.'
      : answer.on
        ? isUpdated && ' The page is updated.'
        : kept > 0 && ` Turn the chat on to use ${kept === 1 ? 'it' : 'them'}.`;
  tell('success', title, said + (next || ''));
}
