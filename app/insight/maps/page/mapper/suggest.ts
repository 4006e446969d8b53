import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { gliding } from '#core/page/gliding.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, checkbox, empty, openDialog, row, select } from '#core/page/kit.ts';
import { shownPanel } from '#core/page/panels.ts';
import { wasTouched } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { moveIn } from '../../shared/moves.ts';
import { enrichDomains, icpFind, moveKeys, noCity, type IcpCandidate, type MoveKey } from '../../shared/territory.ts';
import { US_STATES } from '../../shared/us-states.ts';
import { _geoLayerBy, _geoLayers, _geoScopeStates, _geoStName, leavePlace, mapper, marks, saveLayersOff, viewBefore } from './state.ts';

const accounts = (n: number): string => counted(n, 'account');
const moveWords: { [Key in MoveKey]: [title: (n: number) => string, why: string] } = {
  closing: [(n) => `${accounts(n)} with a deal about to close`, 'No meeting is booked there.'],
  trips: [(n) => `${accounts(n)} in cities that you visit soon`, 'See the others on the same trip.'],
  fit: [(n) => `${accounts(n)} that ${n === 1 ? 'fits' : 'fit'} well, and nobody to write to`, 'Find a contact there.'],
  won: [(n) => `${accounts(n)} that bought, and no open deal`, 'Ask what comes next.'],
  unscored: [(n) => `${accounts(n)} without a fit score`, 'The map can’t tell which of them matter.'],
};

/** One row for each move that has anybody in it; none where the work is done by place rather than by account. */
export function _geoNmRows(): Html[] {
  const { moves = {}, packs = [] } = mapper._geoData ?? {};
  if (packs.some((id) => id === 'real_estate' || id === 'property_management')) return [];
  return moveKeys.flatMap((key) => {
    const { n } = moveIn(moves[key], _geoScopeStates());
    if (!n) return [];
    const [title, detail] = moveWords[key];
    return row({ title: title(n), detail, actions: button({ label: 'Show', small: true, press: call('_geoNmShow', key) }) });
  });
}

/** What the map itself shows to be missing. */
function gapRows(): Html[] {
  const { gaps = {}, noDomain = 0, states = {} } = mapper._geoData ?? {};
  const scope = _geoScopeStates();
  const bare = scope.flatMap((st) => (gaps[st]?.noContactIds.length ? [{ st, n: gaps[st].noContactIds.length }] : []));
  const quiet = scope.filter((st) => !gaps[st]?.events && (states[st]?.companies ?? 0) >= 5);
  const full = scope.flatMap((st) =>
    Object.entries(states[st]?.cities ?? {}).flatMap(([city, { label, counts }]) =>
      city === noCity ? [] : [{ st, city, label, n: counts['prospects'] ?? 0 }],
    ),
  );
  const [dense] = full.toSorted((a, b) => b.n - a.n);
  const show = (press: ReturnType<typeof call>, label = 'Show'): Html => button({ label, small: true, press });
  return [
    ...bare
      .toSorted((a, b) => b.n - a.n)
      .slice(0, 3)
      .map(({ st, n }) =>
        row({
          title: `${accounts(n)} in ${_geoStName(st)} with no contact`,
          actions: show(call('_geoSugFocus', st, 'companies', 'nocontact')),
        }),
      ),
    ...(dense && dense.n > 2
      ? [
          row({
            title: `${counted(dense.n, 'prospect')} in ${dense.label}`,
            detail: 'Enough for a day there.',
            actions: show(call('_geoSugLayer', dense.st, dense.city, 'prospects')),
          }),
        ]
      : []),
    ...quiet.slice(0, 2).map((st) =>
      row({
        title: `No event in ${_geoStName(st)}`,
        detail: `${accounts(states[st]!.companies)} there`,
        actions: show(call('_geoSugEvent', st), 'New event'),
      }),
    ),
    // They are counted in the whole book: on a map of one account it would seem to lack a website.
    ...(noDomain && !mapper._geoFocus
      ? [row({ title: `${accounts(noDomain)} without a website`, actions: show(call('_geoSugEnrich', element), 'Fill in domains') })]
      : []),
  ];
}

export function _geoSuggestHtml(): Html {
  const states = [{ value: '', label: 'Choose a state' }, ...Object.entries(US_STATES).map(([value, label]) => ({ value, label }))];
  const finder = html`<div class="geo-icp">
    ${select({ label: 'State', bare: true, choices: states, value: _geoScopeStates().length === 1 ? _geoScopeStates()[0] : '', more: { id: 'geoIcpState' } })}
    ${button({ label: 'Find ICP fits', icon: 'sparkle', small: true, press: call('_geoSugIcp', element) })}
  </div>`;
  const moves = html`${_geoNmRows()}${gapRows()}`;
  return card({
    title: 'Next moves',
    body: html`${moves.text.trim() ? moves : empty({ text: 'Nothing stands out on the map yet.' })}${finder}`,
  });
}

function showOnly(layers: readonly string[]): void {
  mapper._geoOff = Object.fromEntries(_geoLayers().flatMap(({ id }) => (layers.includes(id) ? [] : [[id, 1 as const]])));
  saveLayersOff();
}

function showGrid(): void {
  void on._geoMapRender();
  setTimeout(() => document.getElementById('geoGrid')?.scrollIntoView({ behavior: gliding(), block: 'start' }), 60);
}

/** Shows the accounts of a move alone; tells whether it has any. */
function showMove(key: MoveKey, before: ReturnType<typeof viewBefore>): boolean {
  const { n, ids } = moveIn(mapper._geoData?.moves[key], _geoScopeStates());
  const first = n > ids.length ? `the first ${ids.length} of ` : '';
  mapper._geoOnly = n ? { type: 'company', ids: new Set(ids), label: first + moveWords[key][0](n), before, move: key } : null;
  return n > 0;
}

/** After the map was read again, a move that shows has the accounts that it has now. */
export function followMove(): void {
  const { move, before } = mapper._geoOnly ?? {};
  if (mapper._geoData && move && before && !showMove(move, before)) Object.assign(mapper, before);
}

export function _geoNmShow(key: MoveKey): void {
  const move = moveIn(mapper._geoData?.moves[key], _geoScopeStates());
  if (!move.n) return;
  const before = viewBefore();
  mapper._geoSelStates = marks(move.states);
  mapper._geoGridSel.clear();
  leavePlace();
  mapper._geoFilter = { name: '', co: '', city: '' };
  showMove(key, before);
  showOnly(['customers', 'prospects']);
  showGrid();
}

export function _geoSugLayer(state: string, cityKey: string, layerId: string): void {
  mapper._geoSelStates = marks([state]);
  mapper._geoGridSel.clear();
  leavePlace();
  mapper._geoOnly = null;
  mapper._geoFilter = { name: '', co: '', city: cityKey };
  showOnly([layerId]);
  showGrid();
}

export function _geoSugFocus(state: string, kind: string, only = ''): void {
  const before = viewBefore();
  mapper._geoSelStates = marks([state]);
  mapper._geoGridSel.clear();
  leavePlace();
  mapper._geoFilter = { name: '', co: '', city: '' };
  const ids = only === 'nocontact' ? (mapper._geoData?.gaps[state]?.noContactIds ?? []) : null;
  mapper._geoOnly = ids && {
    type: 'company',
    ids: new Set(ids),
    label: `${accounts(ids.length)} in ${_geoStName(state)} with no contact attached`,
    before,
  };
  showOnly(kind === 'companies' ? ['customers', 'prospects'] : [kind === 'contacts' ? 'contacts' : 'leads']);
  showGrid();
}

/** The state that a new event is meant for. */
export let _geoEventState = '';

export async function _geoSugEvent(state: string): Promise<void> {
  const name = _geoStName(state);
  showToast({ kind: 'info', title: `New event in ${name}`, msg: `Set the location to ${name} — the map counts events by state.` });
  _geoEventState = state;
  await on.goCustomEntity(_geoLayerBy('events')?.entity ?? 'marketing_event');
  // Without a pack that keeps events they have no list yet; their setup is there all the same.
  if (shownPanel() === 'geomap') await on._evtZoneNew();
}

export async function _geoSugEnrich(pressed: HTMLButtonElement): Promise<void> {
  Object.assign(pressed, { disabled: true, textContent: 'Working…' });
  const answer = await ask(enrichDomains, {});
  if (answer.ok) {
    const { updated } = answer;
    const msg = updated ? 'Reload the map to see the change.' : 'Nothing could be resolved from the data on hand.';
    showToast({ kind: 'success', title: `${counted(updated, 'domain')} filled in`, msg });
    if (updated) {
      wasTouched(pressed.closest('#panel-geomap'));
      mapper._geoData = null;
      return void on._geoMapRender();
    }
  } else showToast({ kind: 'error', title: 'Could not fill in domains', msg: answer.error });
  Object.assign(pressed, { disabled: false, textContent: 'Fill in domains' });
}

export let _geoIcpCands: IcpCandidate[] = [];

export async function _geoSugIcp(pressed: HTMLButtonElement): Promise<void> {
  const state = (document.getElementById('geoIcpState') as HTMLSelectElement | null)?.value;
  if (!state) return;
  const done = atWork(pressed, 'Thinking…');
  const answer = await ask(icpFind, { state });
  done();
  if (!answer.ok) {
    const title = 'needsAi' in answer && answer.needsAi ? 'No AI provider set up' : 'Could not look';
    return void showToast({ kind: 'error', title, msg: answer.error });
  }
  _geoIcpCands = answer.candidates;
  _geoIcpModal();
}

function _geoIcpModal(): void {
  const candidate = ({ name, domain, city, state, why }: IcpCandidate, at: number): Html =>
    html`<div class="geo-candidate">${checkbox({ label: name, more: { class: 'chk geoIcpPick', 'data-i': at } })}
      <small>${[domain, city, state].filter(Boolean).join(' · ')}</small><p>${why}</p></div>`;
  openDialog({
    id: 'geoIcpOv',
    title: 'Companies that could fit',
    width: 620,
    body: html`<p class="hint">The AI names them from what it knows. Check a site before you work the account.</p>${_geoIcpCands.map(candidate)}`,
    actions: [
      button({ label: 'Close', more: { type: 'submit' } }),
      button({ label: 'Add ticked', kind: 'primary', press: call('_geoIcpAdd', element) }),
    ],
  });
}

export async function _geoIcpAdd(pressed: HTMLButtonElement): Promise<void> {
  const dialog = pressed.closest('dialog');
  const picked = [...(dialog?.querySelectorAll<HTMLInputElement>('.geoIcpPick:checked') ?? [])].flatMap(
    (box) => _geoIcpCands[Number(box.dataset['i'])] ?? [],
  );
  if (!picked.length) return void showToast({ kind: 'info', title: 'Nothing ticked' });
  Object.assign(pressed, { disabled: true, textContent: 'Adding…' });
  let added = 0;
  for (const { name, domain, city, state, why } of picked) {
    const record = {
      name,
      companyName: name,
      companyUrl: domain ? `https://${domain}` : '',
      companyCity: city,
      companyState: state,
      source: 'ICP finder (AI suggestion)',
      icpFit: why ? `Suggested by the ICP finder: ${why}` : '',
    };
    added += Number((await ask(saveRecord, { type: tableName('company'), record })).ok);
  }
  dialog?.close();
  const failed = picked.length - added;
  const msg = failed ? `${failed} could not be created.` : 'They are unverified: check the site before you work them.';
  showToast({ kind: added ? 'success' : 'error', title: `${accounts(added)} added`, msg });
  mapper._geoData = null;
  await on._geoMapRender();
}
export { _geoLayerBy };
