import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, button, chip, empty, icon, iconButton, logoTile, pageHead, row, tryAgain, waitingRows } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import { request } from '#core/shared/route.ts';
import { companyLogo } from '#book/companies/shared/logo.ts';
import { _cfDayOf, shownForm } from '../../shared/calendar-day.ts';
import { isAccount } from '../../shared/entity-type.ts';
import { type DuplicateGroup, type DuplicateRecord, dupes } from '../../shared/duplicates.ts';
import { isWalled } from '#mail/filing/shared/sides.ts';
import { ofThisSide, readSides } from '../lists/sides.ts';
import { _edtDefByType, listLabel, wordFor } from '../types.ts';
import { _dupesState } from './state.ts';

const groupsShown = 200;
export const shownGroups = (): DuplicateGroup[] => _dupesState.groups.slice(0, groupsShown);

function place(id: string): HTMLElement | null {
  return document.getElementById(id);
}

function markOf({ id, name }: DuplicateRecord): Html {
  const { type } = _dupesState;
  if (type === 'contact' || type === 'lead') return avatar({ name });
  return logoTile({ name, picture: isAccount(type) ? request(companyLogo, { id }).path : undefined });
}

function recordRow(record: DuplicateRecord, g: number, suggestId: string): Html {
  const { id, name, email, company, url, jobTitle, phone, createdAt, fields } = record;
  const keep = { type: 'radio', class: 'radio', name: `dupKeep_${g}`, value: id, checked: id === suggestId, 'aria-label': `Keep ${name}` };
  const merge = { type: 'checkbox', class: `chk dupInc_${g}`, value: id, checked: true, 'aria-label': `Merge ${name}` };
  const about = [jobTitle, company === name ? '' : company, email || url.replace(/^https?:\/\/(www\.)?|\/$/gi, ''), phone]
    .filter(Boolean)
    .join(' · ');
  return row({
    mark: html`<input${attributes(keep)} /><input${attributes(merge)} />${markOf(record)}`,
    title: html`<span class="cut">${name || id}</span>`,
    detail: html`<span class="cut">${about}</span>`,
    figure: counted(fields, 'field'),
    detailFigure: createdAt && shownForm(_cfDayOf(createdAt)),
    actions: iconButton({
      label: `Open ${name}`,
      icon: 'external',
      small: true,
      press: call('_edGoRecordFor', _dupesState.type, id, name),
    }),
  });
}

function groupHtml({ reason, suggestId, records }: DuplicateGroup, g: number): Html {
  const merge = button({ label: 'Merge', small: true, kind: 'line', press: call('_dupesMergeGroup', g) });
  return html`<section class="card dupe-group">
    <header><h2>${records.length} alike</h2><span class="muted">same ${reason.replace('url', 'website')}</span><span class="grow"></span>${merge}</header>
    <div class="dupe-names muted" aria-hidden="true"><span>Keep</span><span>Merge</span></div>
    ${records.map((record) => recordRow(record, g, suggestId))}
  </section>`;
}

/** Notes which records the user chose to keep and which to leave out; the result puts that back after a redraw. */
function rememberTicks(list: HTMLElement): () => void {
  const chosen = [...list.querySelectorAll<HTMLInputElement>('input')].filter(({ checked, defaultChecked }) => checked !== defaultChecked);
  return () => {
    for (const { type, value, checked } of chosen) {
      const box = list.querySelector<HTMLInputElement>(`input[type=${type}][value="${CSS.escape(value)}"]`);
      if (box) box.checked = checked;
    }
  };
}

function draw(): void {
  const { type, groups } = _dupesState;
  const list = place('dupesList');
  const all = place('dupesAll');
  if (!list || !all) return;
  const rest = groups.length - groupsShown;
  all.innerHTML =
    html`${groups.length > 1 && button({ label: `Merge all ${counted(shownGroups().length, 'group')}`, kind: 'primary', press: call('_dupesMergeAll') })}`.text;
  list.dataset['of'] = type;
  const tickAgain = rememberTicks(list);
  const content = html`${shownGroups().map(groupHtml)}
    ${rest > 0 && html`<p class="hint">and ${counted(rest, 'more group')}, which show once these are merged</p>`}
    ${!groups.length && empty({ text: html`${icon('check', 's')} No two ${wordFor(type, 2)} look the same.` })}`;
  if (rewrite(list, content)) tickAgain();
}

/** Takes what was merged off the page at once: to compare a large book again takes seconds, in which it would be merged twice. */
export function leaveOut(merged: readonly string[]): void {
  const left = _dupesState.groups.map((group) => ({ ...group, records: group.records.filter(({ id }) => !merged.includes(id)) }));
  _dupesState.groups = left.filter(({ records }) => records.length > 1);
  draw();
}

/** Looks for records of the type that look the same, and shows them in groups. */
export async function _dupesScan(): Promise<void> {
  const { type } = _dupesState;
  const list = place('dupesList');
  if (list && list.dataset['of'] !== type) list.innerHTML = waitingRows({ title: `Comparing ${wordFor(type, 2)}…`, rows: 6 }).text;
  const [answer] = await Promise.all([ask(dupes, { type: tableName(type) }), isWalled(type) && readSides()]);
  if (_dupesState.type !== type) return;
  // What stands on the other side alone has no place here, as in the lists.
  const isHere = isWalled(type) ? ofThisSide(type) : () => true;
  _dupesState.groups = answer.ok ? answer.groups.filter(({ records }) => records.some((record) => isHere({ ...record }))) : [];
  draw();
  const again = tryAgain(call('_dupesScan'));
  if (!answer.ok && list) list.innerHTML = empty({ text: answer.error, action: again, alert: true }).text;
}

function writeTypes(): void {
  const types = [...new Set(['contact', 'company', 'opportunity', 'lead', ...Object.keys(_edtDefByType)])];
  const one = (type: string): Html => chip({ label: listLabel(type), on: type === _dupesState.type, press: call('_dupesOpen', type) });
  const chips = place('dupesTypes');
  if (chips) chips.innerHTML = html`${types.map(one)}`.text;
}

export function chooseType(type: string): void {
  if (type !== _dupesState.type) Object.assign(_dupesState, { type, groups: [] });
}

/** Shows the records of the chosen type that look the same. */
export async function showDuplicates(): Promise<void> {
  writeTypes();
  await _dupesScan();
}

export async function openDuplicates(into: HTMLElement): Promise<void> {
  if (!place('dupesList')) {
    into.innerHTML = html`${pageHead({ title: 'Duplicates', actions: html`<span id="dupesAll"></span>` })}
      <div class="chips" id="dupesTypes" role="group" aria-label="Record type"></div><div id="dupesList"></div>`.text;
  }
  await showDuplicates();
}
