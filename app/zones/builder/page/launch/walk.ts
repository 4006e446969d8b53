// The dialog of the walk: the account, its people, what the page starts from, its chat and its banner.
import { ask } from '#core/page/ask.ts';
import { call, checked, element, event, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import {
  button,
  checkbox,
  empty,
  field,
  logoTile,
  openDialog,
  radio,
  row,
  sectionHead,
  select,
  toggle,
  waitingRows,
} from '#core/page/kit.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { request } from '#core/shared/route.ts';
import { companyLogo } from '#book/companies/shared/logo.ts';
import { noLongerThere } from '#book/contacts/shared/contact-status.ts';
import { launchStart, type LaunchStart } from '../../shared/launch.ts';
import { findAccounts } from '#zones/work-zones/shared/routes.ts';
import { _rbDraftPending, _rbDraftRestore } from '../drafts.ts';
import { boxes, byId } from '../state.ts';
import { openDock, startOf, type Walk } from './dock.ts';

/** One walk at a time; nothing while the dialog is closed. */
let walk: Walk | undefined;

const logoOf = ({ id, name }: { id: string; name: string }): Html => logoTile({ name, picture: request(companyLogo, { id }).path });
const fresh = (): Walk => ({
  q: '',
  results: [],
  data: null,
  loading: false,
  err: '',
  people: new Set(),
  docs: new Set(),
  from: 'keep',
  tplId: '',
  ask: true,
  hl: false,
  isRestored: false,
  busy: false,
});
const picked = (list: { id: string; on: boolean }[]): Set<string> => new Set(list.filter((one) => one.on).map(({ id }) => id));

function found({ q, results }: Walk): Html {
  if (q.trim().length < 2) return html`<p class="hint">Type at least two letters of the account’s name.</p>`;
  if (!results.length) return empty({ text: 'No account by that name.' });
  return html`${results.map(({ id, name, domain }) =>
    row({
      mark: logoOf({ id, name }),
      title: name,
      detail: domain,
      press: call('_zvZLPick', id),
      actions: button({ label: 'Straight to the builder', small: true, press: call('_zvZLBuilder', id) }),
    }),
  )}`;
}

function searchStep(state: Walk): Html {
  return html`${field({ label: 'Account', bare: true, type: 'search', value: state.q, input: call('_zvZLSearch', value), more: { id: 'zvZLQ', autofocus: true, placeholder: 'Whom is the zone for? Search your accounts', onkeydown: call('_zvZLKey', event) } })}
    <div id="zvZLFound">${found(state)}</div>`;
}

function resourceTicks({ docs }: Walk, { resources }: LaunchStart): Html {
  if (!resources.length) return html`<p class="hint">Your organization has no resources yet. The chat answers from the page alone.</p>`;
  const ticks = resources.map(({ id, filename, pieces }) =>
    checkbox({
      label: pieces ? filename : `${filename} (no text)`,
      checked: docs.has(id),
      disabled: !pieces,
      change: call('_zvZLTick', 'docs', id, checked),
    }),
  );
  return html`<p class="hint">It answers from the page, and from the files you tick.</p><div class="zl-list">${ticks}</div>`;
}

function pickedStep(state: Walk, data: LaunchStart): Html {
  const { company, people, templates, zone } = data;
  const start = (from: Walk['from'], hint: string): Html =>
    html`<div class="zl-from">${radio({ name: 'zvZLFrom', value: from, label: startOf({ ...state, from, tplId: '', data }).replace(/^./, (first) => first.toUpperCase()), checked: state.from === from, change: call('_zvZLFrom', from) })} <span class="sm muted">${hint}</span></div>`;
  const choices = templates.map(({ id, name }) => ({ value: id, label: name }));
  return html`${row({ mark: logoOf(company), title: company.name, detail: zone ? 'Has a zone: this publishes it again, on the same link' : 'A new page', actions: button({ label: 'Another account', small: true, press: call('_zvZLPick', '') }) })}
    ${sectionHead({ title: 'Their people', count: people.length })}
    ${people.length ? html`<div class="zl-list">${people.map(({ id, name, jobTitle, left }) => checkbox({ label: left || jobTitle ? `${name} (${left ? noLongerThere : jobTitle})` : name, checked: state.people.has(id), change: call('_zvZLTick', 'people', id, checked) }))}</div>` : html`<p class="hint">This account has no contacts yet. The plain link works for anybody.</p>`}
    ${sectionHead({ title: 'The page starts from' })}${start('keep', '')}${start('ai', 'drafted from calls and mail; you edit it')}
    ${templates.length > 0 && html`${start('tpl', '')}<div id="zvZLTpl" ${state.from !== 'tpl' && 'hidden'}>${select({ label: 'Template', bare: true, value: state.tplId, choices, change: call('_zvZLFrom', 'tpl', value) })}</div>`}
    ${sectionHead({ title: 'Beside the page' })}
    ${toggle({ label: 'Ask the zone: a chat that answers their questions', checked: state.ask, change: call('_zvZLSwitch', 'ask', checked) })}
    <div id="zvZLDocs" ${!state.ask && 'hidden'}>${resourceTicks(state, data)}</div>
    ${toggle({ label: 'Highlights: a banner on what the product does for them', checked: state.hl, change: call('_zvZLSwitch', 'hl', checked) })}`;
}

function draw(): void {
  const place = byId<HTMLElement>('zvZLBody');
  if (!place || !walk) return;
  const { data, loading, err, busy } = walk;
  const step = loading ? waitingRows({ title: 'Reading the account…', rows: 4 }) : data ? pickedStep(walk, data) : searchStep(walk);
  place.innerHTML = html`${err && html`<p class="late" role="alert">${err}</p>`}${step}`.text;
  place.inert = busy;
  const begin = byId<HTMLButtonElement>('zvZLBegin');
  if (begin) Object.assign(begin, { disabled: !data || busy, textContent: busy ? 'Opening the builder…' : 'Open the builder with this' });
  const straight = byId<HTMLElement>('zvZLStraight');
  if (straight) straight.hidden = !data || busy;
  place.querySelector<HTMLElement>('[autofocus]')?.focus();
}

/** Opens the walk, on an account where one is given. */
export async function _zvZoneLaunch(companyId: string = ''): Promise<void> {
  byId<HTMLDialogElement>('zvZLaunch')?.close();
  const mine = fresh();
  walk = mine;
  const dialog = openDialog({
    id: 'zvZLaunch',
    title: 'Launch a customer zone',
    width: 620,
    body: html`<div id="zvZLBody"></div>`,
    actions: html`${button({ label: 'Straight to the builder', press: call('_zvZLBuilder'), more: { id: 'zvZLStraight' } })}<span class="grow"></span>
      ${button({ label: 'Cancel', press: call('_dialogClose', element) })}${button({ label: 'Open the builder with this', kind: 'primary', press: call('_zvZLBegin'), more: { id: 'zvZLBegin' } })}`,
    closed: () => {
      if (walk === mine) walk = undefined;
    },
  });
  if (!companyId) return draw();
  // The button that would have the focus first is hidden while the account is read.
  dialog.tabIndex = -1;
  dialog.focus();
  await _zvZLPick(companyId);
}

const searching = typedSearch(
  220,
  (q) => ask(findAccounts, { q }),
  (answer, text) => {
    if (!walk || walk.data || walk.q.trim() !== text || !answer.ok) return;
    walk.results = answer.companies;
    const list = byId<HTMLElement>('zvZLFound');
    if (list) list.innerHTML = found(walk).text;
  },
);

export function _zvZLSearch(text: string): void {
  if (!walk) return;
  walk.q = text;
  if (text.trim().length >= 2) return searching.search(text.trim());
  searching.cancel();
  walk.results = [];
  const list = byId<HTMLElement>('zvZLFound');
  if (list) list.innerHTML = found(walk).text;
}

/** Enter takes the first account that was found for what is typed. */
export function _zvZLKey(press: KeyboardEvent): void {
  const [first] = walk?.results ?? [];
  if (press.key !== 'Enter' || !walk || !first || !searching.answers(walk.q.trim())) return;
  press.preventDefault();
  void _zvZLPick(first.id);
}

/** Without an id it goes back to the search. */
export async function _zvZLPick(id: string): Promise<void> {
  const mine = walk;
  if (!mine) return;
  searching.cancel();
  Object.assign(mine, { data: null, err: '', loading: id !== '' });
  draw();
  if (!id) return;
  const answer = await ask(launchStart, { companyId: id });
  if (walk !== mine || !mine.loading) return;
  mine.loading = false;
  if (!answer.ok) mine.err = answer.error || 'That account could not be read.';
  else {
    const { zone, people, resources, templates } = answer;
    Object.assign(mine, { data: answer, people: picked(people), docs: picked(resources), from: 'keep', tplId: templates[0]?.id ?? '' });
    Object.assign(mine, { ask: zone ? zone.askOn : true, hl: zone ? zone.highlightsOn : resources.length > 0 });
  }
  draw();
}

export function _zvZLTick(list: 'people' | 'docs', id: string, isOn: boolean): void {
  if (isOn) walk?.[list].add(id);
  else walk?.[list].delete(id);
}

export function _zvZLSwitch(part: 'ask' | 'hl', isOn: boolean): void {
  if (!walk) return;
  walk[part] = isOn;
  const docs = byId<HTMLElement>('zvZLDocs');
  if (docs) docs.hidden = !walk.ask;
}

export function _zvZLFrom(from: Walk['from'], tplId?: string): void {
  if (!walk) return;
  walk.from = from;
  if (tplId) walk.tplId = tplId;
  const list = byId<HTMLElement>('zvZLTpl');
  if (list) list.hidden = from !== 'tpl';
}

/** Leaves the walk for the builder as it always opens. */
export async function _zvZLBuilder(companyId: string = ''): Promise<void> {
  const id = companyId || walk?.data?.company.id;
  if (!id) return;
  byId<HTMLDialogElement>('zvZLaunch')?.close();
  await on
    ._roomOpen(id, 'company')
    .catch((error: Error) => on.showToast({ kind: 'error', title: 'Could not open the zone', msg: error.message }));
}

/**
 * Puts work back that was never published, for the draft of what is chosen here would take its place. What was begun from an
 * earlier page than the live one is only offered.
 */
function goOnFromDraft(): boolean {
  const basedOn = _rbDraftPending?.snapshot.fields.find(({ k }) => k === 'id:rbBasedOn')?.v ?? '';
  if (!_rbDraftPending || basedOn !== byId('rbBasedOn')?.value) return false;
  _rbDraftRestore();
  return true;
}

/** Lays the open builder out as the walk says, unless it was cancelled meanwhile. */
async function apply(mine: Walk): Promise<void> {
  const { people, from, tplId, data } = mine;
  const contacts = boxes('.roomCon');
  if (!contacts.length && data?.people.length) throw new Error('The builder did not open.');
  if (from !== 'tpl') mine.isRestored = goOnFromDraft();
  const changed = contacts.filter((box) => box.checked !== people.has(box.value));
  for (const box of changed) box.checked = !box.checked;
  if (changed.length) {
    on._rbPeopleCounts();
    on._rbRender();
  }
  // Without a draft it is the page as it was, and that is what the launch says of it.
  if (from === 'ai' && !(await on._roomAiSuggest({ disabled: false, textContent: '' }))) mine.from = 'keep';
  if (from !== 'tpl' || !tplId) return;
  await on._roomTplLoad();
  if (walk !== mine) return;
  const list = byId<HTMLSelectElement>('roomTplSel');
  if (list) list.value = tplId;
  if (!list || !(await on._roomTplApply(list, true))) throw new Error('That template could not be found in the builder.');
}

export async function _zvZLBegin(): Promise<void> {
  const mine = walk;
  if (!mine?.data || mine.busy) return;
  Object.assign(mine, { busy: true, err: '' });
  draw();
  try {
    await on._roomOpen(mine.data.company.id, 'company');
    if (walk === mine) await apply(mine);
    if (walk !== mine) return;
  } catch (error) {
    Object.assign(mine, { busy: false, err: (error as Error).message || 'The builder could not be opened.' });
    return draw();
  }
  byId<HTMLDialogElement>('zvZLaunch')?.close();
  openDock(mine, mine.data);
}
