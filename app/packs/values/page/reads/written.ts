/** The two reads of a listing that are written down and drawn by the server: what to offer, and whether it is a good deal. */
import { ask } from '#core/page/ask.ts';
import { sayDone } from '#core/page/at-work.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, trusted, type Html } from '#core/page/html.ts';
import { button, empty } from '#core/page/kit.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import * as routes from '../../shared/home-reads.ts';
import type { DealRead, OfferRead } from '../../shared/home-reads.ts';
import { copyText } from '#core/page/copy-text.ts';

export interface ReadState<Read> {
  type: string;
  id: string;
  loading: boolean;
  error: string;
  read: Read | null;
  /** The read as the server drew it, and the version that it drew. */
  rich: string;
  richFor: string;
  richBusy: boolean;
  failedAt: number;
}
interface States<Read> {
  [cardKey: string]: ReadState<Read>;
}
export const _ofState: States<OfferRead> = {};
export const _drState: States<DealRead> = {};

const failed = '__fail__';
/** A drawing that keeps failing is not asked for without pause. */
const patienceMs = 30_000;

/** Takes what the record holds, unless something newer is in hand already. */
export function hold<Read extends { at: string }>(states: States<Read>, key: string, type: string, id: string, read?: Read): void {
  const known = states[key];
  if (!known)
    states[key] = { type, id, loading: false, error: '', read: read ?? null, rich: '', richFor: '', richBusy: false, failedAt: 0 };
  else if (read && read.at > (known.read?.at ?? '')) known.read = read;
}

interface Kind<Read extends { at: string }> {
  states: States<Read>;
  place(key: string): string;
  work(asked: { type: string; id: string; force: boolean }): Promise<{ ok: true; read: Read } | { ok: false; error: string }>;
  draw(asked: {
    type: string;
    id: string;
    theme: string;
  }): Promise<{ ok: true; html: string; read: Read | null } | { ok: false; error: string }>;
  run: '_ofRun' | '_drRun';
  fallback: string;
  waiting: string;
  none: string;
  first: string;
  again: string;
  copy?: '_ofCopy';
}
const offer: Kind<OfferRead> = {
  states: _ofState,
  place: (key) => `ofBody_${key}`,
  work: (asked) => ask(routes.offerRead, asked),
  draw: (asked) => ask(routes.offerReadHtml, asked),
  run: '_ofRun',
  fallback: 'could not work it out',
  waiting: 'Working out what to offer from the comps, what sellers are asking, the area and the listing’s own history…',
  none: 'Not written yet.',
  first: 'Work it out',
  again: 'Work it out again',
  copy: '_ofCopy',
};
const deal: Kind<DealRead> = {
  states: _drState,
  place: (key) => `drBody_${key}`,
  work: (asked) => ask(routes.dealRead, asked),
  draw: (asked) => ask(routes.dealReadHtml, asked),
  run: '_drRun',
  fallback: 'could not write it',
  waiting: 'Reading the listing as a buyer would…',
  none: 'Not written yet.',
  first: 'Write it',
  again: 'Write it again',
};

async function run<Read extends { at: string }>(kind: Kind<Read>, key: string, force: boolean): Promise<void> {
  const state = kind.states[key];
  if (!state) return;
  Object.assign(state, { loading: true, error: '' });
  paint(kind, key);
  const answer = await kind.work({ type: state.type, id: state.id, force });
  if (answer.ok) Object.assign(state, { loading: false, read: answer.read ?? null, rich: '', richFor: '', richBusy: false });
  else Object.assign(state, { loading: false, error: answer.error || kind.fallback });
  paint(kind, key);
}

async function fetchRich<Read extends { at: string }>(kind: Kind<Read>, key: string): Promise<void> {
  const state = kind.states[key];
  if (!state) return;
  const answer = await kind.draw({ theme: 'app', type: state.type, id: state.id });
  if (answer.ok && answer.html) {
    const read = answer.read ?? state.read;
    Object.assign(state, { rich: answer.html, read, richFor: read?.at ?? '', richBusy: false });
  } else Object.assign(state, { richBusy: false, richFor: failed, failedAt: Date.now() });
  paint(kind, key);
}

function body<Read extends { at: string; headline: string }>(kind: Kind<Read>, key: string): Html {
  const state = kind.states[key];
  if (!state) return html``;
  const { error, read, loading, rich, richFor, richBusy, failedAt } = state;
  const work = (label: string, isFirst = false): Html =>
    button({
      label: loading ? 'Working it out…' : label,
      small: true,
      disabled: loading,
      ...(isFirst && kind === (offer as unknown) && { kind: 'primary' as const }),
      press: call(kind.run, key, true),
    });
  if (error) return empty({ text: html`<span class="late">${error}</span>`, action: work('Try again'), alert: true });
  if (!read) return empty({ text: loading ? kind.waiting : kind.none, ...(!loading && { action: work(kind.first, true) }) });
  const copy = kind.copy && button({ label: 'Copy', small: true, press: call(kind.copy, key, element) });
  const foot = html`<div class="hr-foot">${work(kind.again)}${copy}</div>`;
  if (rich && richFor === read.at) return html`<div class="hr-read">${trusted(rich)}</div>${foot}`;
  if (richFor === failed && Date.now() - failedAt < patienceMs) return html`<p class="hr-read">${read.headline}</p>${foot}`;
  if (!richBusy) {
    state.richBusy = true;
    setTimeout(() => void fetchRich(kind, key), 0);
  }
  return empty({ text: 'Drawing…' });
}
const paint = <Read extends { at: string; headline?: string }>(kind: Kind<Read>, key: string): void =>
  drawInto(kind.place(key), body(kind as unknown as Kind<Read & { headline: string }>, key));

export const _ofRun = (key: string, force: boolean): Promise<void> => run(offer, key, force);
export const _drRun = (key: string, force: boolean): Promise<void> => run(deal, key, force);
export const _ofFetchRich = (key: string): Promise<void> => fetchRich(offer, key);
export const _drFetchRich = (key: string): Promise<void> => fetchRich(deal, key);
export const _ofHtml = (key: string): Html => body(offer, key);
export const _drHtml = (key: string): Html => body(deal, key);
export const _ofPaint = (key: string): void => paint(offer, key);
export const _drPaint = (key: string): void => paint(deal, key);

const against = (percent: number): string => `${percent > 0 ? '+' : ''}${percent}%`;
/** The offer read as plain text. */
export function offerText(read: OfferRead): string {
  const price = (label: string, amount: number, percent: number, to = ''): string =>
    `${label} ${fullMoney(amount)} (${against(percent)}${to})`;
  const list = (title: string, lines: readonly string[] = []): string[] =>
    lines.length ? [`${title}:`, ...lines.map((line) => `- ${line}`), ''] : [];
  return [
    read.headline,
    '',
    price('Open at', read.opening, read.openingPct, ' vs list'),
    price('Aim for', read.target, read.targetPct),
    price('Walk away above', read.walkAway, read.walkAwayPct),
    `List price ${fullMoney(read.listPrice)}`,
    '',
    ...list('Why these numbers', read.why),
    ...list('What favours you', read.leverage),
    ...list('What favours the seller', read.risks),
    ...list('Terms that matter', read.terms),
  ]
    .join('\n')
    .trim();
}
export async function _ofCopy(key: string, pressed: HTMLElement): Promise<void> {
  const read = _ofState[key]?.read;
  if (!read || !(await copyText(offerText(read)))) return;
  sayDone(pressed, 'Copied');
}
