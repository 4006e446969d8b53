/** The areas that the agent serves, each with what sold there. */
import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, iconButton, tryAgain, waitingRows } from '#core/page/kit.ts';
import { updateSource } from '../../shared/county.ts';
import { type MarketRow, readMarket, refreshMarket } from '../../shared/neighbourhood.ts';
import { _nbhAgo, salesHtml } from '../hood/draw.ts';
import { _mktState as S } from './state.ts';

const fail = (title: string, msg: string): void => void on.showToast({ kind: 'error', title, msg });

function areaHtml({ key, kind, value, label, countyName, sourceId, at, stale, hood }: MarketRow): Html {
  const isBusy = S.busy === key;
  const readIt = button({
    label: isBusy ? 'Reading…' : 'Read it',
    small: true,
    disabled: isBusy,
    press: call('_mktRefresh', key, false, element),
  });
  const actions = html`${hood && readIt}${button({ label: 'Postcards', icon: 'mail', small: true, press: call('_mlrOpen', { key }) })}
    ${kind !== 'county' && iconButton({ label: `Stop serving ${label}`, icon: 'close', small: true, press: call('_mktAreaDrop', sourceId, kind, value) })}`;
  const old = stale && hood && html`<p class="hood-note"><span class="hood-thin">Read ${_nbhAgo(at)}: newer sales are missing.</span></p>`;
  const body = hood
    ? html`${old}${salesHtml(hood, S.min)}`
    : empty({ text: `${countyName} has not told yet what sold here.`, action: readIt });
  return card({ title: label.charAt(0).toUpperCase() + label.slice(1), actions, body });
}

function patchHtml(): Html {
  if (S.err) return empty({ text: S.err, action: tryAgain(call('_mktLoad', true)), alert: true });
  if (!S.areas.length) {
    const text = 'A county says what every home sold for. Watch yours, and name the zips and towns that you serve.';
    return empty({ text, action: button({ label: 'Watch a county', kind: 'primary', press: call('_reCtyOpen') }) });
  }
  return html`<div class="patch-areas">${S.areas.map(areaHtml)}</div>`;
}

const actionsHtml =
  (): Html => html`${button({ label: 'Counties', press: call('_reCtyOpen') })}${S.areas.some(({ stale }) => stale) && button({ label: 'Read all', press: call('_mktRefresh', '', true, element) })}
  ${button({ label: 'Add an area', icon: 'plus', press: call('_mktAddOpen') })}${button({ label: 'Postcards', icon: 'mail', kind: 'primary', press: call('_mlrOpen') })}`;

export function _mktPaint(): void {
  drawInto('mktActions', S.areas.length ? actionsHtml() : html``);
  drawInto('mktMount', patchHtml());
}

export async function _mktLoad(force = false): Promise<void> {
  const mount = document.getElementById('mktMount');
  if (!mount) return;
  if (force || !mount.childElementCount) mount.innerHTML = waitingRows({ title: 'Reading your patch…', rows: 4, marks: false }).text;
  const answer = await ask(readMarket, {});
  S.areas = answer.ok ? answer.areas : [];
  S.sources = answer.ok ? answer.sources : [];
  S.min = (answer.ok && Number(answer.min)) || 12;
  S.err = answer.ok ? '' : answer.error || 'could not read your patch';
  S.loaded = true;
  _mktPaint();
}

/** Has the county of one area, or those of all, read again. */
export async function _mktRefresh(key: string, all: boolean, pressed: HTMLButtonElement): Promise<void> {
  const words = pressed.textContent;
  S.busy = key;
  Object.assign(pressed, { disabled: true, textContent: 'Reading…' });
  const answer = await ask(refreshMarket, { key, all, force: Boolean(key) && !all });
  S.busy = '';
  Object.assign(pressed, { disabled: false, textContent: words });
  // The page may have been drawn anew meanwhile, with the button as it was then.
  if (answer.ok) S.areas = answer.areas ?? S.areas;
  _mktPaint();
  if (!answer.ok) return fail('The county', answer.error || 'could not read it');
  for (const { label, error } of answer.failed ?? []) fail(`${label || 'An area'} could not be read`, error);
}

export async function _mktPatchSave(sourceId: string, zips: string[], cities: string[]): Promise<boolean> {
  const answer = await ask(updateSource, { id: sourceId, zips, cities });
  if (!answer.ok) fail('Your patch', answer.error || 'could not save');
  return answer.ok;
}

const isSame = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();
const patchOf = (sourceId: string): { zips: string[]; cities: string[] } => {
  const { zips = [], cities = [] } = S.sources.find(({ id }) => id === sourceId) ?? {};
  return { zips: [...zips], cities: [...cities] };
};

/** Reads the counties again: another window may have changed their areas since this one was drawn. */
export async function readSources(): Promise<void> {
  const answer = await ask(readMarket, {});
  if (answer.ok) S.sources = answer.sources;
}

export async function _mktAreaDrop(sourceId: string, kind: string, value: string): Promise<void> {
  await readSources();
  const source = S.sources.find(({ id }) => id === sourceId);
  if (!source) return;
  const { zips, cities } = patchOf(sourceId);
  const left = {
    zips: kind === 'zip' ? zips.filter((zip) => zip !== value) : zips,
    cities: kind === 'town' ? cities.filter((city) => !isSame(city, value)) : cities,
  };
  if (!(await _mktPatchSave(sourceId, left.zips, left.cities))) return;
  if (!left.zips.length && !left.cities.length)
    on.showToast({
      kind: 'info',
      title: `All of ${source.name} is your patch now`,
      msg: 'A county for which no zip or town is named counts whole.',
    });
  await _mktLoad(true);
}

/** The patch of a source with one more area; one that is there already is not added again. */
export function withArea(sourceId: string, kind: string, value: string): { zips: string[]; cities: string[] } {
  const patch = patchOf(sourceId);
  if (kind !== 'zip') {
    if (!patch.cities.some((city) => isSame(city, value))) patch.cities.push(value);
  } else if (!patch.zips.includes(value)) patch.zips.push(value);
  return patch;
}
