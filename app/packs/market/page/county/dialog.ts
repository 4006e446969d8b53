// The counties whose parcel rolls say who owns each home, and who has bought one lately.
import { ask } from '#core/page/ask.ts';
import { drawInto, isTicked, show, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, openDialog, sectionHead, select } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import * as routes from '../../shared/county.ts';
import type { KnownCounty } from '../../shared/county.ts';
import { takeChecked } from './finder.ts';
import { _reCtyOwnersWatch, _reCtyWatch, goSays, paintSources } from './reading.ts';
import { custom, state } from './state.ts';

const usualDays = 30;
/** The choice that opens the finder. */
const other = '';

function finderHtml(): Html {
  const line = (
    label: string,
    id: string,
    words: string,
    press: '_reCtySearchGo' | '_reCtyPasteGo' | '_reCtyCrawlGo',
    placeholder: string,
  ): Html => field({ label, more: { id, placeholder }, end: button({ label: words, kind: 'line', small: true, press: call(press) }) });
  return html`<div id="reCtyFinder" hidden>
    ${line('Search', 'reCtyQ', 'Search', '_reCtySearchGo', 'Linn County, Oregon')}
    <details><summary>You know where its map is</summary>
      ${line('One layer', 'reCtyUrl', 'Read it', '_reCtyPasteGo', 'https://…/FeatureServer/0')}
      ${line('Map server', 'reCtyRoot', 'Walk it', '_reCtyCrawlGo', 'https://gis.county.gov/arcgis/rest/services')}
    </details>
    <div id="reCtyFound"></div>
  </div>`;
}

function formHtml(known: readonly KnownCounty[], near: string): Html {
  const choices = [
    ...known.map(({ id, name, state: of }) => ({ value: id, label: `${name}, ${of}` })),
    { value: other, label: 'Another county…' },
  ];
  return html`${sectionHead({ title: 'Watch a county' })}
    ${select({ label: 'County', value: near, choices, change: call('_reCtyPicked'), more: { id: 'reCtyPick' } })}
    ${finderHtml()}
    ${field({ label: 'Your zips', value: state.zips, more: { id: 'reCtyZips', placeholder: '97322, 97321' } })}
    ${field({ label: 'Your towns', hint: 'Leave both empty for the whole county.', more: { id: 'reCtyCities', placeholder: 'Cedar Bend, Albany' } })}
    ${field({ label: 'Look back', type: 'number', value: usualDays, end: html`days`, more: { id: 'reCtyDays', min: 1, max: 730 } })}
    <div class="county-foot">${checkbox({ label: 'Homes only', checked: true, more: { id: 'reCtyHomes' } })}
      ${checkbox({ label: 'Read it every day', checked: true, more: { id: 'reCtyAuto' } })}<span class="grow"></span>
      ${button({ label: 'Read the county', kind: 'primary', press: call('_reCtyGoRun'), more: { id: 'reCtyGo' } })}</div>`;
}

/** What stands behind the dialog may have waited for a county. */
function tellOthers(): void {
  if (document.getElementById('mktMount')) void on._mktLoad();
  if (document.getElementById('mlrBox') && !on._mlrState.opts?.sources.length) void on._mlrAgain();
  if (document.querySelector('[id^="nbh_"]')) void on._zvCardRefresh(['neighbourhood']);
}

/** Opens the dialog in which counties are found, watched and read. */
export async function _reCtyOpen(): Promise<void> {
  const answer = await ask(routes.countyOptions, {});
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Counties you watch', msg: answer.error });
  const { known, near, sources, zips } = answer;
  Object.assign(state, { _reCtyBusy: false, _reCtyProbe: undefined, _reCtyCustom: undefined, isSaved: false });
  state.noFilter = new Set(known.flatMap(({ id, canFilterHomes }) => (canFilterHomes ? [] : id)));
  state.zips = zips
    .slice(0, 6)
    .map(({ zip }) => zip)
    .join(', ');
  const dialog = openDialog({
    id: 'reCtyModal',
    title: 'Who bought near you',
    width: 760,
    closed: tellOthers,
    body: html`<p>A county’s parcel roll says who owns each home, and which changed hands lately.</p>
      <div id="reCtySources"></div>${formHtml(known, near)}
      <div id="reCtyLog" class="county-log num" role="log" hidden></div><div id="reCtyReport"></div>`,
  });
  dialog.addEventListener('keydown', (press) => {
    const search = { reCtyQ: '_reCtySearchGo', reCtyUrl: '_reCtyPasteGo', reCtyRoot: '_reCtyCrawlGo' } as const;
    const typedIn = (press.target as Element).id;
    if (press.key !== 'Enter' || !(typedIn in search)) return;
    press.preventDefault();
    void on[search[typedIn as keyof typeof search]]();
  });
  keepsTyped(dialog, () => state._reCtyProbe !== undefined && !state.isSaved);
  paintSources(sources);
  _reCtyPicked();
  const status = await ask(routes.pullStatus, {});
  if (status.ok && status.running) return _reCtyWatch();
  const owners = await ask(routes.ownersStatus, {});
  if (owners.ok && owners.running) _reCtyOwnersWatch();
}

/** Fills the form with what a watched county is read for, for saving it writes all of it; what was typed stays. */
function showPatch(picked: string): void {
  const { zips, cities, days, homesOnly, auto } = state.sources.find(({ county }) => county === picked) ?? {};
  const shown = { reCtyZips: zips?.join(', ') ?? state.zips, reCtyCities: cities?.join(', ') ?? '', reCtyDays: String(days ?? usualDays) };
  const ticked = { reCtyHomes: homesOnly ?? true, reCtyAuto: auto ?? true };
  const boxOf = (id: string): HTMLInputElement | null => document.getElementById(id) as HTMLInputElement | null;
  for (const [id, value] of Object.entries(shown)) {
    const box = boxOf(id);
    if (box && box.value === box.defaultValue) box.value = box.defaultValue = value;
  }
  for (const [id, checked] of Object.entries(ticked)) {
    const box = boxOf(id);
    if (box && (box.disabled || box.checked === box.defaultChecked)) box.checked = box.defaultChecked = checked;
  }
}

/** Shows the finder where no known county is meant, and what the chosen one can do. */
export function _reCtyPicked(): void {
  const picked = typed('reCtyPick');
  show('reCtyFinder', picked === other);
  showPatch(picked);
  const canFilter = picked === custom ? state._reCtyCustom?.canFilterHomes === true : !state.noFilter.has(picked);
  const box = document.getElementById('reCtyHomes') as HTMLInputElement | null;
  if (box) Object.assign(box, { disabled: !canFilter, checked: canFilter && box.checked });
}

/** Saves the county and reads it. */
export async function _reCtyGoRun(): Promise<void> {
  if (typed('reCtyPick') === other) takeChecked();
  const county = typed('reCtyPick');
  const found = state._reCtyCustom;
  if (county === other || (county === custom && !found))
    return void on.showToast({ kind: 'warn', title: 'Read the county', msg: 'Find and check that county again first.' });
  goSays('Reading…', true);
  drawInto('reCtyReport', html``);
  const answer = await ask(routes.saveSource, {
    county,
    zips: typed('reCtyZips'),
    cities: typed('reCtyCities'),
    days: Math.round(Number(typed('reCtyDays'))) || usualDays,
    homesOnly: isTicked('reCtyHomes'),
    auto: isTicked('reCtyAuto'),
    run: true,
    ...(county === custom && found && { url: found.url, map: found.map, name: found.name, nameOrder: found.nameOrder }),
  });
  if (!answer.ok) {
    goSays('Read the county', false);
    return void on.showToast({ kind: 'warn', title: 'Read the county', msg: answer.error || 'could not start' });
  }
  state.isSaved = true;
  paintSources(answer.sources);
  const saved = answer.sources.find(({ id }) => id === answer.id);
  if (saved?.can.sold !== false) return _reCtyWatch();
  goSays('Read the county', false);
  const msg = 'It has no deed dates, so it can’t say what sold. Press Look up owners to learn who owns the homes on file.';
  on.showToast({ kind: 'info', title: `${saved.name} is saved`, msg });
}
