/** What lies around a home, on the home's page and on that of its listings. */
import { ask } from '#core/page/ask.ts';
import { sayDone } from '#core/page/at-work.ts';
import { copyText } from '#core/page/copy-text.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, trusted, type Html } from '#core/page/html.ts';
import { button, empty, field, row } from '#core/page/kit.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { LocalInsights } from '#packs/homes/shared/home-records.ts';
import * as routes from '../shared/surroundings.ts';
import { sectionTitles, type SectionKey } from '../shared/surroundings.ts';

interface AroundState {
  type: string;
  id: string;
  /** The home that was looked around; a listing may be led to another one. */
  home: string;
  loading: boolean;
  error: string;
  ins: LocalInsights | null;
  /** The reading as the server drew it, and the version that it drew. */
  rich: Html | null;
  richFor: string;
  /** The address was corrected since, so the server draws it no more, and says so. */
  isOfBefore: boolean;
}
export const _liState: { [cardKey: string]: AroundState } = {};

export function holdReading(key: string, type: string, id: string, home: string, ins: LocalInsights | null, isOfBefore = false): void {
  const known = _liState[key];
  if (known?.home !== home) _liState[key] = { type, id, home, loading: false, error: '', ins, rich: null, richFor: '', isOfBefore };
  else if (ins && ins.at > (known.ins?.at ?? '')) known.ins = ins;
  if (known && known.isOfBefore !== isOfBefore) Object.assign(known, { isOfBefore, rich: null, richFor: '' });
}

export async function _liRun(key: string, force: boolean): Promise<void> {
  const state = _liState[key];
  if (!state) return;
  Object.assign(state, { loading: true, error: '' });
  _liPaint(key);
  const answer = await ask(routes.localInsights, { type: state.type, id: state.id, force });
  if (answer.ok) Object.assign(state, { loading: false, ins: answer.insights ?? null, rich: null, richFor: '' });
  else Object.assign(state, { loading: false, error: answer.error || 'could not read the area' });
  _liPaint(key);
}

export async function _liFetchRich(key: string): Promise<void> {
  const state = _liState[key];
  const at = state?.ins?.at ?? '';
  if (!state || state.richFor === at) return;
  state.richFor = at;
  const answer = await ask(routes.localInsightsHtml, { mode: 'rich', theme: 'app', type: state.type, id: state.id });
  // A failed drawing is not asked for again.
  if (state.richFor !== at) return;
  state.rich = answer.ok ? trusted(answer.html) : html`<p class="late">${answer.error || 'could not draw it'}</p>`;
  _liPaint(key);
}

export async function _liSection(key: string, section: string, pressed: HTMLButtonElement): Promise<void> {
  const state = _liState[key];
  if (!state) return;
  Object.assign(pressed, { disabled: true, textContent: 'Reading…' });
  const answer = await ask(routes.localInsightsSection, { type: state.type, id: state.id, section });
  if (answer.ok) Object.assign(state, { ins: answer.insights ?? state.ins, rich: null, richFor: '' });
  else on.showToast({ kind: 'error', title: 'Could not read it', msg: answer.error });
  _liPaint(key);
}

export async function _liSaveKey(key: string, pressed: HTMLButtonElement): Promise<void> {
  const given = typed(`liFbiKey_${key}`);
  if (!given) return;
  pressed.disabled = true;
  const answer = await ask(routes.saveCrimeKey, { key: given });
  if (answer.ok) return _liRun(key, true);
  pressed.disabled = false;
  on.showToast({ kind: 'error', title: 'FBI key', msg: answer.error || 'could not save' });
}

/** Of a listing, the mail is the whole report on it. */
export async function _liEmail(key: string, pressed: HTMLButtonElement): Promise<void> {
  const state = _liState[key];
  if (!state) return;
  const { type, id } = state;
  if (type !== 'property') return void on._lrBuild(type, id, 'email', pressed);
  const answer = await ask(routes.localInsightsHtml, { type, id });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Nothing to send yet', msg: answer.error });
  try {
    await on._openEntityEngageModal('email', []);
  } catch (error) {
    return void on.showToast({ kind: 'error', title: 'Composer', msg: error instanceof Error ? error.message : String(error) });
  }
  const subject = document.getElementById('engSubject') as HTMLInputElement | null;
  if (subject && !subject.value) subject.value = answer.subject;
  on._engApplyToEditor(answer.html);
}

export async function _liCopy(key: string, pressed: HTMLElement): Promise<void> {
  const state = _liState[key];
  if (!state) return;
  const answer = await ask(routes.localInsightsHtml, { type: state.type, id: state.id });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Nothing to copy yet', msg: answer.error });
  const plain = on._zvHtmlToPlain(answer.html).replace(/\n{3,}/g, '\n\n');
  if (await copyText(plain.trim())) sayDone(pressed, 'Copied');
}

/** The sections that failed, each with a way to read it again, and what the crime figures ask for. */
function troubles(key: string, { errors = {}, stale = {}, crime }: LocalInsights): Html[] {
  const failed = (Object.keys(errors) as SectionKey[]).map((section) => {
    const since = stale[section];
    return row({
      title: sectionTitles[section] ?? section,
      detail: `${errors[section]}${since ? ` · shown as of ${nearDay(since)}` : ''}`,
      actions: button({ label: 'Read again', small: true, press: call('_liSection', key, section, element) }),
    });
  });
  if (!crime?.none) return failed;
  const save = button({ label: 'Save the key', small: true, press: call('_liSaveKey', key, element) });
  const asksForKey = /key/i.test(crime.none);
  const hint = 'You get one at api.data.gov/signup.';
  const own = row({ title: sectionTitles.crime, detail: crime.none });
  if (!asksForKey) return [...failed, own];
  const more = { id: `liFbiKey_${key}`, 'data-enter': true };
  return [...failed, own, html`<div class="li-key">${field({ label: 'FBI key', hint, type: 'password', end: save, more })}</div>`];
}

export function _liHtml(key: string): Html {
  const state = _liState[key];
  if (!state) return html``;
  const { loading, error, ins, rich, richFor } = state;
  const read = (label: string): Html =>
    button({ label: loading ? 'Reading…' : label, small: true, disabled: loading, press: call('_liRun', key, true) });
  const failure = error && empty({ text: html`<span class="late">${error}</span>`, action: read('Try again'), alert: true });
  if (!ins)
    return failure
      ? html`${failure}`
      : empty({
          text: loading ? 'Asking the public services about the area…' : 'Nothing was read around this home yet.',
          action: read('Look around'),
        });
  if (richFor !== ins.at) setTimeout(() => void _liFetchRich(key), 0);
  return html`${failure}<div class="li-read">${rich ?? 'Drawing…'}</div>${troubles(key, ins)}
    <div class="li-foot">
      ${read('Read again')}${button({ label: 'Mail it', small: true, press: call('_liEmail', key, element) })}
      ${button({ label: 'Copy', small: true, press: call('_liCopy', key, element) })}
    </div>`;
}
export const _liPaint = (key: string): void => drawInto(`liBody_${key}`, _liHtml(key));
