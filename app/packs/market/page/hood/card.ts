import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, tryAgain, waitingRows } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { type Hood, neighbourhoodOf, rereadNeighbourhood } from '../../shared/neighbourhood.ts';
import { _acsHtml, _nbhAgo, salesHtml } from './draw.ts';

interface HoodRead {
  loading: boolean;
  error: string;
  hood: Hood | null;
  /** Why there are no figures. */
  none: 'nocounty' | 'noscope' | '';
  /** Why these are older ones. */
  stale: string;
  readAt: number;
}
/** What was read for each home. */
export const _nbhState: { [propertyId: string]: HoodRead } = {};
const unread: HoodRead = { loading: false, error: '', hood: null, none: '', stale: '', readAt: 0 };

function scopeSays({ label, scope }: Hood): Html {
  const { fellBack, fellBackN = -1 } = scope;
  const why =
    fellBack &&
    (fellBackN < 0
      ? ` — ${fellBack} could not be counted, so this is the area around it`
      : ` — ${fellBack} has ${counted(fellBackN, 'home')}, too few to compare`);
  return html`<p class="hood-note"><b>${label.charAt(0).toUpperCase() + label.slice(1)}</b>${why}</p>`;
}

export function hoodHtml(propertyId: string): Html {
  const { loading, error, hood, none, stale } = _nbhState[propertyId] ?? { ...unread, loading: true };
  if (loading && !hood) return waitingRows({ title: 'Reading the county…', rows: 2, marks: false });
  if (error) return empty({ text: error, action: tryAgain(call('_nbhLoad', propertyId, false)), alert: true });
  if (none === 'nocounty') {
    const action = button({ label: 'Watch a county', small: true, press: call('_reCtyOpen') });
    return empty({ text: 'Its county says what sold around a home, and you don’t watch it yet.', action });
  }
  if (!hood) return empty({ text: 'This home names no subdivision, zip or town by which its county could be asked.' });
  return html`${scopeSays(hood)}${loading && html`<p class="hood-note" role="status">Reading the county again…</p>`}
    ${stale && html`<p class="hood-note" role="status"><span class="hood-thin">These figures were read ${_nbhAgo(hood.at)}; the county could not be read again: ${stale}</span></p>`}
    ${salesHtml(hood)}${_acsHtml(hood)}`;
}
export const _nbhPaint = (propertyId: string): void => drawInto(`nbh_${propertyId}`, hoodHtml(propertyId));

const readOf = ({ hood, none, stale }: Pick<HoodRead, 'hood' | 'none' | 'stale'>): HoodRead => {
  return { loading: false, error: '', hood: hood ?? null, none: none || '', stale: stale || '', readAt: Date.now() };
};

/** Reads the neighbourhood of a home: the kept figures while they are fresh, or, when forced, the county. */
export async function _nbhLoad(propertyId: string, force = false): Promise<void> {
  _nbhState[propertyId] = { ...unread, ..._nbhState[propertyId], loading: true, error: '' };
  _nbhPaint(propertyId);
  const answer = await (force ? ask(rereadNeighbourhood, { propertyId, refresh: true }) : ask(neighbourhoodOf, { propertyId }));
  _nbhState[propertyId] = answer.ok ? readOf(answer) : { ...unread, error: answer.error || 'could not read the county' };
  _nbhPaint(propertyId);
}

const lookAgainMs = 60_000;

/** A card that comes back shows what it knows, and asks again: a county may be watched by now, and the home's address corrected. */
export function readOnce(propertyId: string): void {
  const known = _nbhState[propertyId];
  if (known?.loading) return;
  if (!known?.hood) return void _nbhLoad(propertyId);
  // Who comes back from the settings has given the Census its key.
  const lacksKey = 'none' in known.hood.acs && known.hood.acs.none === 'nokey';
  if (lacksKey || Date.now() - known.readAt > lookAgainMs) void lookAgain(propertyId, known);
}

async function lookAgain(propertyId: string, known: HoodRead): Promise<void> {
  known.readAt = Date.now();
  const answer = await ask(neighbourhoodOf, { propertyId });
  if (!answer.ok || _nbhState[propertyId] !== known) return;
  _nbhState[propertyId] = readOf(answer);
  _nbhPaint(propertyId);
}
