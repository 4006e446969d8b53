/** The state of the account in a few counts, which go with each question to a model. */
import { ask } from '#core/page/ask.ts';
import { gliding } from '#core/page/gliding.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { lineOf, type SignalEntry, type Signals, startSignals, tenseKeys, tenses } from '../shared/signals.ts';

const everyMs = 120_000;
const storedUnder = 'zovira_signals_open2';
export const _ZV_SIG_TTL = 45_000;

type Summary = Signals & { at: string };
export const _ZV_SIG: { data?: Summary; at: number; loading?: Promise<Summary> | undefined; open: boolean } = { at: 0, open: false };

/** A failed read leaves the summary before it. */
export async function _zvSigCollect(): Promise<Summary> {
  const answer = await ask(startSignals, {});
  _ZV_SIG.loading = undefined;
  if (!answer.ok) return _ZV_SIG.data ?? { need: [], now: [], did: [], at: new Date().toISOString() };
  Object.assign(_ZV_SIG, { data: answer, at: Date.now() });
  _zvSigRender();
  return answer;
}

/** The summary: the one that was read a moment ago, else a new one that all who ask share. */
export async function _zvSignals(force = false): Promise<Summary> {
  if (!force && _ZV_SIG.data && Date.now() - _ZV_SIG.at < _ZV_SIG_TTL) return _ZV_SIG.data;
  return (_ZV_SIG.loading ??= _zvSigCollect());
}

/**
 * Never waits: it is empty until the summary was read once. An older summary is read anew for the next question. It counts
 * work, which is out of sight in life mode.
 */
export function _zvSignalsLine(): string {
  if (on._zvUiMode() === 'life') return '';
  void _zvSignals();
  return _ZV_SIG.data ? lineOf(_ZV_SIG.data) : '';
}

let timer: ReturnType<typeof setInterval> | undefined;

/** Reads the summary now, and every two minutes from then on. */
export function _zvSignalsInit(): void {
  _ZV_SIG.open = kept(storedUnder) === '1';
  _zvSigRender();
  void _zvSignals(true);
  timer ??= setInterval(() => void _zvSignals(true), everyMs);
}

// The same summary in the page, over the conversation. It is kept up to date and not shown: "Needs you" and the chat's own
// views say these things in their place.

/** Stands before the messages, for whoever counts or keeps those must not find it among them. */
export function _zvSigMount(): HTMLElement | null {
  const known = document.getElementById('zvSigStrip');
  if (known) return known;
  document
    .getElementById('dashThread')
    ?.insertAdjacentHTML('afterbegin', '<section id="zvSigStrip" aria-label="State of the account" hidden></section>');
  return document.getElementById('zvSigStrip');
}

/** How long ago something was. */
export function _zvSigAgo(time: string | number | undefined): string {
  const seconds = Math.floor((Date.now() - new Date(time ?? '').getTime()) / 1000);
  if (Number.isNaN(seconds)) return '';
  if (seconds < 90) return 'just now';
  if (seconds < 3600) return `${Math.round(seconds / 60)}m ago`;
  return seconds < 86_400 ? `${Math.round(seconds / 3600)}h ago` : `${Math.round(seconds / 86_400)}d ago`;
}

function entryHtml({ text, at, go }: SignalEntry): Html {
  const words = html`${text}${at && html` <span class="muted">${_zvSigAgo(at)}</span>`}`;
  return html`<li>${go ? html`<button type="button" class="link" onclick="${call('_zvSigGo', go)}">${words}</button>` : words}</li>`;
}

export function _zvSigRender(): void {
  const strip = _zvSigMount();
  const { data, open } = _ZV_SIG;
  if (!strip || !data) return;
  const said = tenseKeys.filter((tense) => data[tense].length > 0);
  const line = said.map((tense) => `${tenses[tense]}: ${data[tense].length}`).join(' · ');
  const list = said.map((tense) => html`<h4>${tenses[tense]}</h4><ul>${data[tense].map(entryHtml)}</ul>`);
  rewrite(
    strip,
    html`<p>${line || 'Nothing waits.'} <button type="button" class="link" aria-expanded="${String(open)}" onclick="${call('_zvSigToggle')}">${open ? 'Hide' : 'Show'}</button></p>${open && list}`,
  );
}

export function _zvSigToggle(): void {
  _ZV_SIG.open = !_ZV_SIG.open;
  keep(storedUnder, _ZV_SIG.open ? '1' : '0');
  _zvSigRender();
}

/** Leads to a page, and of the settings to a tab: `config:automations`. */
export async function _zvSigGo(spec: string): Promise<void> {
  const [page = '', tab] = spec.split(':');
  if (!page) return;
  await on.goPanel(page);
  if (!tab || page !== 'config') return;
  await on.switchConfigTab(tab);
  (document.getElementById('autoWaitBox') ?? document.getElementById('engRules'))?.scrollIntoView({ behavior: gliding(), block: 'start' });
}
