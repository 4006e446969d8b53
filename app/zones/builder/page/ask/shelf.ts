// The shelf: the documents that a zone's chat may answer from, in their groups.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, field, icon, openDialog } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { holds } from '#core/shared/searched.ts';
import { askDocs, askGroup, askShelf, type Shelf, type ShelfRow } from '../../shared/ask/routes.ts';
import { RES_ALL, RES_MAX_DOCS, RES_MAX_PIECES, short } from '../../shared/ask/rules.ts';
import { byId, tell } from '../state.ts';
import { closeShelf, drawAsk } from './row.ts';

/** With more documents than this, the groups in which nothing is ticked start folded. */
const longShelf = 24;
let limits = { max: RES_MAX_DOCS, budget: RES_ALL, maxPieces: RES_MAX_PIECES };

const shelf = (): HTMLElement | null => byId<HTMLElement>('zaList');
const boxesIn = (root: Element | null, more = ''): HTMLInputElement[] => [
  ...(root?.querySelectorAll<HTMLInputElement>(`.zaDoc${more}`) ?? []),
];
const isShown = (box: HTMLInputElement): boolean => !box.closest('.za-row')?.matches('[hidden]');
const isAccount = ({ dataset }: HTMLInputElement): boolean => dataset['account'] !== undefined;
const tickedIds = (): string[] => boxesIn(shelf(), ':checked').map((box) => box.value);
const filterText = (): string => byId('zaFilter')?.value.trim().toLowerCase() ?? '';

function docRow({ id, filename, group, ownGroup, chars, pieces, account }: ShelfRow, isOn: boolean): Html {
  const box = {
    type: 'checkbox',
    class: 'chk zaDoc',
    value: id,
    checked: isOn,
    'data-chars': chars,
    'data-pieces': pieces,
    'data-account': account && '',
    disabled: !pieces && !isOn,
    onchange: call('_zvZoneAskDocsCount'),
  };
  const move = { type: 'button', class: 'btn small', 'data-own': ownGroup ? group : '', onclick: call('_zvZoneAskDocsMove', element, id) };
  return html`<div class="za-row" data-find="${`${filename} ${group}`.toLowerCase()}"><label class="tick grow"><input${attributes(box)} /><span class="cut">${filename}</span></label>
    <span class="sm muted">${pieces ? short(chars) : 'no text'}</span>${!account && html`<button${attributes(move)}>move</button>`}</div>`;
}

export function zaGroups(
  { docs, groups }: Pick<Shelf, 'docs' | 'groups'>,
  rowOf: (row: ShelfRow) => Html,
  isOn: (row: ShelfRow) => boolean,
): Html {
  const names = html`<datalist id="zaGroupNames">${groups.map((name) => html`<option value="${name}"></option>`)}</datalist>`;
  if (groups.length < 2) return html`${docs.map(rowOf)}${docs.length > 0 && names}`;
  const sections = groups.map((name) => {
    const rows = docs.filter(({ group }) => group === name);
    const isFolded = docs.length > longShelf && !rows.some(isOn);
    const tick = (label: string, all: boolean): Html => button({ label, small: true, press: call('_zvZoneAskDocsTickG', element, all) });
    return (
      rows.length > 0 &&
      html`<section class="za-group" ${isFolded && 'data-folded'}><div class="za-head"><button type="button" class="za-fold grow" title="Show or hide this group" aria-expanded="${String(!isFolded)}" onclick="${call('_zvZoneAskDocsFold', element)}">
        ${icon('down', 's')}<b class="cut">${name}</b><span class="sm muted za-count"></span></button>${tick('Tick', true)}${tick('None', false)}</div>${rows.map(rowOf)}</section>`
    );
  });
  return html`${sections}${names}`;
}

function zaGroupCounts(): void {
  for (const group of shelf()?.querySelectorAll<HTMLElement>('.za-group') ?? []) {
    const all = boxesIn(group);
    const count = all.filter((box) => box.checked).length;
    group.hidden = !all.some(isShown);
    const line = group.querySelector<HTMLElement>('.za-count');
    if (line)
      Object.assign(line, { textContent: `${count} of ${all.length}`, className: `sm za-count ${count ? 'strong za-some' : 'muted'}` });
  }
}

export function _zvZoneAskDocsCount(): void {
  const on = boxesIn(shelf(), ':checked');
  const sum = (key: 'chars' | 'pieces'): number => on.reduce((total, { dataset }) => total + Number(dataset[key]), 0);
  const [chars, tooMuch] = [sum('chars'), sum('chars') > limits.budget || sum('pieces') > limits.maxPieces];
  const line = byId<HTMLElement>('zaCount');
  if (line)
    Object.assign(line, {
      textContent: `${on.length} of ${limits.max} ticked · ${short(chars)} of ${short(limits.budget)} characters${tooMuch ? ' · too much' : ''}`,
      className: `sm ${tooMuch ? 'soon' : 'muted'}`,
      title: tooMuch
        ? 'More text than a zone can hold. Files past the limit are left out whole, from the end of the list: untick some.'
        : '',
    });
  zaGroupCounts();
  const shown = boxesIn(shelf(), ':enabled').filter((box) => isShown(box) && !isAccount(box)).length;
  byId<HTMLElement>('zaTickAll')?.replaceChildren(filterText() ? `Tick the ${shown} shown` : 'Tick all');
}

export function _zvZoneAskDocsFilter(): void {
  const wanted = filterText();
  for (const row of shelf()?.querySelectorAll<HTMLElement>('.za-row') ?? []) row.hidden = !holds(row.dataset['find'] ?? '', wanted);
  if (wanted) for (const group of shelf()?.querySelectorAll<HTMLElement>('.za-group') ?? []) fold(group, false);
  _zvZoneAskDocsCount();
}

/** Gives the number that found no room. */
function tick(boxes: HTMLInputElement[], isOn: boolean): number {
  let room = limits.max - boxesIn(shelf(), ':checked').length;
  let left = 0;
  for (const box of boxes.filter(({ checked }) => checked !== isOn)) {
    if (isOn && room-- <= 0) left += 1;
    else box.checked = isOn;
  }
  _zvZoneAskDocsCount();
  return left;
}

function tellLeft(left: number, more = ''): void {
  if (left)
    tell(
      'warn',
      'Ask the zone',
      `A zone answers from up to ${limits.max} org resources, so ${left} ${left === 1 ? 'was' : 'were'} left unticked.${more}`,
    );
}

/** An account's own file is ticked by nothing but a press on it or on its group. */
export function _zvZoneAskDocsTick(isOn: boolean): void {
  const inPlay = boxesIn(shelf(), ':enabled').filter((box) => isShown(box) && !(isOn && isAccount(box)));
  tellLeft(tick(inPlay, isOn), ' Filter by name to pick the ones this zone needs.');
}

export function _zvZoneAskDocsTickG(pressed: HTMLElement, isOn: boolean): void {
  const group = pressed.closest<HTMLElement>('.za-group');
  if (!group) return;
  if (isOn) fold(group, false);
  tellLeft(tick(boxesIn(group, ':enabled').filter(isShown), isOn));
}

function fold(group: HTMLElement, isFolded: boolean): void {
  group.toggleAttribute('data-folded', isFolded);
  group.querySelector('.za-fold')?.setAttribute('aria-expanded', String(!isFolded));
}

export function _zvZoneAskDocsFold(header: HTMLElement): void {
  const group = header.closest<HTMLElement>('.za-group');
  if (group) fold(group, !group.hasAttribute('data-folded'));
}

/** A press on "Save" leaves the box for the group's name, too: the picker is drawn anew first, and closes after that. */
let moving: Promise<void> | undefined;

/** Turns "move" into a box for the name of a group. */
export function _zvZoneAskDocsMove(pressed: HTMLElement, docId: string): void {
  const zoneId = shelf()?.dataset['zone'] ?? '';
  const input = Object.assign(document.createElement('input'), {
    placeholder: 'Group name',
    value: pressed.dataset['own'] ?? '',
    className: 'za-move',
  });
  input.setAttribute('list', 'zaGroupNames');
  input.ariaLabel = 'Group name';
  let isSent = false;
  const back = (): void => {
    isSent = true;
    input.replaceWith(pressed);
    pressed.focus();
  };
  const save = async (): Promise<void> => {
    const keep = tickedIds();
    const answer = await ask(askGroup, { docId, group: input.value });
    if (!answer.ok) tell('error', 'Ask the zone', answer.error);
    await _zvZoneAskDocs(zoneId, keep);
  };
  const move = (): void => {
    if (isSent) return;
    isSent = true;
    moving = save();
  };
  input.addEventListener('change', move);
  input.addEventListener('keydown', (press) => {
    if (press.key !== 'Enter' && press.key !== 'Escape') return;
    // Neither is meant for the dialog around it.
    press.preventDefault();
    press.stopPropagation();
    if (press.key === 'Enter') move();
    else back();
  });
  pressed.replaceWith(input);
  input.focus();
}

/** With `keep` these ids are ticked, in the place of the stored ticks. */
export async function _zvZoneAskDocs(zoneId: string, keep?: string[]): Promise<void> {
  const answer = await ask(askShelf, { id: zoneId });
  if (!answer.ok) return tell('error', 'Ask the zone', answer.error);
  const { docs, suggest, max = RES_MAX_DOCS, budget = RES_ALL, maxPieces = RES_MAX_PIECES } = answer;
  limits = { max, budget, maxPieces };
  const isOn = ({ id, on }: ShelfRow): boolean => (keep ? keep.includes(id) : on || suggest.includes(id));
  const [scrolled, filter] = [shelf()?.scrollTop ?? 0, byId('zaFilter')?.value ?? ''];
  const none = empty({ text: 'Your organization has no resources yet. Add them under Documents, on the organization’s shelf.' });
  const hint = suggest.length > 0 && !keep && html`<p class="hint">Ticked as on your latest zone. Nothing changes until you save.</p>`;
  const body = html`${field({ label: 'Filter', bare: true, type: 'search', value: filter, input: call('_zvZoneAskDocsFilter'), more: { id: 'zaFilter', placeholder: 'Filter by name or group' } })}
    <div class="rb-choices"><span id="zaCount" class="sm muted" role="status"></span><span class="grow"></span>
      ${button({ label: 'Tick all', small: true, press: call('_zvZoneAskDocsTick', true), more: { id: 'zaTickAll' } })}${button({ label: 'None', small: true, press: call('_zvZoneAskDocsTick', false) })}</div>${hint}
    <div id="zaList" data-zone="${zoneId}">${docs.length ? zaGroups(answer, (row) => docRow(row, isOn(row)), isOn) : none}</div>`;
  closeShelf();
  const dialog = openDialog({
    id: 'zvZaModal',
    title: 'Documents that the zone answers from',
    width: 620,
    body,
    actions: html`${button({ label: 'Cancel', press: call('_dialogClose', element) })}${button({ label: 'Save', kind: 'primary', press: call('_zvZoneAskDocsSave', zoneId, element) })}`,
  });
  // What was ticked before a document moved is not saved yet either.
  const before = docs.filter((row) => (keep ? row.on : isOn(row))).map(({ id }) => id);
  keepsTyped(dialog, () => before.toSorted().join() !== tickedIds().sort().join());
  _zvZoneAskDocsFilter();
  shelf()?.scrollTo({ top: scrolled });
}

export async function _zvZoneAskDocsSave(id: string, pressed?: HTMLButtonElement): Promise<void> {
  await moving;
  const docs = tickedIds();
  const done = atWork(pressed, 'Saving…');
  const answer = await ask(askDocs, { id, docs });
  done();
  if (!answer.ok) return tell('error', 'Ask the zone', answer.error);
  closeShelf();
  drawAsk(id, answer);
  const next = answer.on ? 'Update the zone to put it live.' : `Turn Ask the zone on to use ${docs.length === 1 ? 'it' : 'them'}.`;
  tell('success', 'Ask the zone', docs.length ? `${counted(docs.length, 'org resource')} ticked. ${next}` : 'No org resources ticked.');
}
