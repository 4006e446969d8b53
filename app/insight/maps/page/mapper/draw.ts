import { call, element, event, value } from '#core/page/handlers.ts';
import { html, trusted, type Html } from '#core/page/html.ts';
import { button, iconButton, pageHead, select } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { noCity } from '../../shared/territory.ts';
import { _geoCityXY, _US_MAP, viewOf, type ViewBox } from './geometry.ts';
import {
  _geoCount,
  _geoLayers,
  _geoLayerOn,
  _geoOnIds,
  _geoSelList,
  _geoTerrHas,
  _geoTerrList,
  _geoTerrOn,
  mapper,
  saved,
} from './state.ts';

const hue = '124,58,237';
const insets = ['AK', 'HI'];
export const withCount = (label: string, count: number): string => (count ? `${label} (${count})` : label);

export function _geoViewBox(): ViewBox {
  return viewOf(_geoTerrList());
}

function statePath(state: string, most: number, scale: number): Html {
  const outline = _US_MAP.paths[state]!;
  if (!_geoTerrHas(state)) {
    if (insets.includes(state)) return html``;
    return html`<path class="geoSt" d="${outline}" fill="none" stroke="#93c5fd" stroke-opacity="0.10" stroke-width="1" pointer-events="none" />`;
  }
  const n = _geoCount(state);
  const isPicked = Boolean(mapper._geoSelStates[state]);
  const fill = n ? `rgba(${hue},${(0.14 + (0.6 * Math.log(1 + n)) / Math.log(1 + most)).toFixed(2)})` : 'none';
  const tip = `${state}${n ? `: ${counted(n, 'record')}` : ''}${isPicked ? ' — selected' : ''}`;
  const look = isPicked
    ? `stroke="var(--accent)" stroke-width="${2.5 * scale}" filter="url(#geoGlow)"`
    : 'stroke="transparent" stroke-width="1"';
  return html`<path class="geoSt" d="${outline}" fill="${fill}" ${trusted(look)} pointer-events="all" style="cursor:${n ? 'pointer' : 'default'}"
    onclick="${call('_geoPickState', state)}"><title>${tip}</title></path>`;
}

/** A dot for each city of the territory; one whose place is only guessed is hollow. */
function cityDots(scale: number): Html[] {
  const shown = Object.entries(mapper._geoData?.states ?? {}).filter(([state]) => _geoTerrHas(state));
  const dots = shown.flatMap(([state, { cities }]) =>
    Object.entries(cities).flatMap(([city, { label, counts }]) => {
      const n = _geoOnIds().reduce((sum, id) => sum + (counts[id] ?? 0), 0);
      const at = n && city !== noCity ? _geoCityXY(state, city) : undefined;
      return at ? [{ label, n, ...at }] : [];
    }),
  );
  return dots
    .toSorted((a, b) => b.n - a.n)
    .slice(0, 600)
    .map(({ label, n, xy: [x, y], approx }) => {
      const radius = (Math.min(9, 1.5 + Math.log2(1 + n)) * scale).toFixed(1);
      return html`<circle class="${approx ? 'geo-city guessed' : 'geo-city'}" cx="${x}" cy="${y}" r="${radius}"><title>${label}: ${counted(n, 'record')}</title></circle>`;
    });
}

const legendWidth = 352;
function _geoLegendStrip(x: number, y: number): Html {
  const label = (at: number, text: string): Html => html`<text x="${x + at}" y="${y + 19}">${text}</text>`;
  const swatches = [0.14, 0.29, 0.44, 0.59, 0.74].map(
    (opacity, i) => html`<rect x="${x + 44 + 15 * i}" y="${y + 12}" width="12" height="9" fill="rgba(${hue},${opacity})" />`,
  );
  return html`<g class="geo-legend" pointer-events="none">
    <rect x="${x}" y="${y}" width="${legendWidth}" height="32" rx="7" fill="var(--bg)" stroke="var(--border-bright)" />
    ${label(12, 'FEWER')}${swatches}${label(122, 'MORE')}
    <circle class="geo-city" cx="${x + 168}" cy="${y + 16}" r="4" />${label(177, 'CITY · SIZE = RECORDS')}
    <rect x="${x + 276}" y="${y + 10}" width="12" height="12" fill="none" stroke="var(--accent)" stroke-width="2" />${label(293, 'SELECTED')}
  </g>`;
}

/** Its label stands `below` the frame's top, where no island lies. */
function _geoInsetFrame(x: number, y: number, w: number, h: number, label: string, below: number): Html {
  const corner = (cx: number, cy: number, dx: number, dy: number): string => `M${cx + dx},${cy}L${cx},${cy}L${cx},${cy + dy}`;
  const corners = [corner(x, y, 10, 10), corner(x + w, y, -10, 10), corner(x, y + h, 10, -10), corner(x + w, y + h, -10, -10)];
  return html`<g class="geo-inset" pointer-events="none" fill="none" stroke="var(--dim)">
    <rect x="${x}" y="${y}" width="${w}" height="${h}" rx="8" stroke-opacity="0.45" />
    <path d="${corners.join('')}" stroke-opacity="0.85" stroke-width="1.6" />
    <text x="${x + 10}" y="${y + below}">${label}</text>
  </g>`;
}

export function drawMap(): Html {
  const { x, y, w, h, k } = _geoViewBox();
  const states = Object.keys(_US_MAP.paths);
  const most = Math.max(1, ...states.filter(_geoTerrHas).map(_geoCount));
  const alone = !_geoTerrOn();
  return html`<svg id="geoSvg" viewBox="${[x, y, w, h].map((n) => n.toFixed(1)).join(' ')}" role="img" aria-label="Records by state">
    <filter id="geoGlow"><feDropShadow dx="0" dy="0" stdDeviation="${3 * k}" flood-color="var(--accent)" /></filter>
    <g class="geo-borders" stroke-width="${0.8 * k}" pointer-events="none">${states.filter(_geoTerrHas).map((state) => html`<path d="${_US_MAP.paths[state]}" />`)}</g>
    ${states.map((state) => statePath(state, most, k))}
    <g pointer-events="none">${cityDots(k)}</g>
    ${alone && [_geoInsetFrame(4, 452, 205, 154, 'ALASKA', 18), _geoInsetFrame(216, 516, 124, 90, 'HAWAII', 83), _geoLegendStrip(560, 2)]}
  </svg>`;
}

/** Each layer with its total, in the territory where one is focused. */
export function drawLayers(): Html {
  const total = (id: string): number =>
    Object.entries(mapper._geoData?.states ?? {}).reduce(
      (sum, [state, { counts }]) => sum + (_geoTerrHas(state) ? (counts[id] ?? 0) : 0),
      0,
    );
  return html`<div class="geo-layers">
    ${_geoLayers().map(({ id, label, color }) => {
      const isOn = _geoLayerOn(id);
      const title = `${label}${_geoTerrOn() ? ' in this territory' : ''} — click to show or hide this layer`;
      return html`<button type="button" class="${isOn ? 'geo-layer' : 'geo-layer off'}" style="${isOn ? `border-color:${color}` : ''}" title="${title}"
        aria-pressed="${String(isOn)}" onclick="${call('_geoToggleLayer', id)}">
        <i style="background:${color}"></i><b>${total(id).toLocaleString('en-US')}</b> ${label}
      </button>`;
    })}
  </div>`;
}

export function drawTools(appleOn: boolean): Html {
  const names = saved().map(({ name }) => name);
  const picked = _geoSelList().length;
  return html`<div class="geo-tools">
    <label class="field"><span>Place</span><input id="geoPlace" value="${mapper._geoPlace}" placeholder="City or ZIP" onchange="${call('_geoPlaceSet', value)}" /></label>
    ${button({ label: withCount('Pick states…', picked), small: true, kind: 'line', press: call('_geoStatePickOpen', element) })}
    ${button({ label: withCount('Focus', picked), small: true, kind: 'line', press: call('_geoTerrFocus') })}
    ${_geoTerrOn() && button({ label: 'Save territory…', small: true, press: call('_geoTerrSave') })}
    ${
      (names.length > 0 || _geoTerrOn()) &&
      select({
        label: 'Territory',
        value: mapper._geoTerrName,
        choices: [{ value: '', label: _geoTerrOn() && !mapper._geoTerrName ? '(unnamed)' : 'All states' }, ...names],
        change: call('_geoTerrLoad', value),
      })
    }
    ${_geoTerrOn() && !mapper._geoTerrName && button({ label: 'All states', small: true, press: call('_geoTerrLoad', '') })}
    ${mapper._geoTerrName && iconButton({ label: 'Remove from the saved territories', icon: 'trash', small: true, press: call('_geoTerrDelete') })}
    <span class="grow"></span>
    ${button({ label: 'Apple Maps', small: true, on: appleOn, press: call('_mkMapperToggle') })}
  </div>`;
}

export function drawHead(): Html {
  const { _geoFocus } = mapper;
  const scope =
    _geoFocus &&
    html`<span class="geo-focus">${_geoFocus.label}${_geoFocus.from && ` · from ${_geoFocus.from}`} ${iconButton({ label: 'Show all records', icon: 'close', small: true, press: call('_geoFocusClear') })}</span>`;
  return pageHead({ title: 'Mapper', actions: scope || undefined });
}
export { event };
