import { call, checked } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { sectionHead } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { Captured } from '../shared/capture.ts';
import { find, lists, shared, type CaptureState, type ListKey, type Ticks } from './state.ts';

export interface CaptureCounts {
  co: number;
  ct: number;
  nt: number;
  ev: number;
}

/** How many items of each list are ticked. */
export function _captureCounts(): CaptureCounts {
  const count = (ticks: Ticks = {}): number => Object.values(ticks).filter(Boolean).length;
  const { selCo, selCt, selNote, selEv } = shared.state ?? {};
  return { co: count(selCo), ct: count(selCt), nt: count(selNote), ev: count(selEv) };
}

export function _captureUpdateFooter(): void {
  const { co, ct, nt, ev } = _captureCounts();
  const parts = [counted(co, 'company', 'companies'), counted(ct, 'contact'), counted(nt, 'note'), ...(ev ? [counted(ev, 'event')] : [])];
  const [line, commit] = [find('captureCount'), find<HTMLButtonElement>('captureCommitBtn')];
  if (line) line.textContent = `${parts.join(', ')} selected`;
  if (commit) commit.disabled = co + ct + nt + ev === 0;
}

export function _captureTick(list: ListKey, at: number, isTicked: boolean): void {
  const known = lists.find(({ key }) => key === list);
  if (shared.state && known) shared.state[known.ticks][at] = isTicked;
  _captureUpdateFooter();
}

function wordsOf(state: Captured, list: ListKey, at: number): [title: string, detail: string] {
  const join = (...parts: (string | undefined)[]): string => parts.filter(Boolean).join(' · ');
  if (list === 'companies') {
    const { name, domain, phone, address, city, state: region } = state.companies[at]!;
    return [name, join(domain, phone, [address, city, region].filter(Boolean).join(', '))];
  }
  if (list === 'contacts') {
    const { name, jobTitle, company, email, phone, mobile } = state.contacts[at]!;
    return [name, join(jobTitle, company, email === name ? '' : email, phone, mobile)];
  }
  if (list === 'events') {
    const { title, date, time } = state.events[at]!;
    const when = new Date(`${date}T${time || '00:00'}`);
    return [
      title,
      join(
        when.toLocaleDateString(undefined, { weekday: 'short', month: 'short', day: 'numeric', year: 'numeric' }),
        time && when.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' }),
      ),
    ];
  }
  const [first = '', ...rest] = state.notes[at]!.text.split('\n').filter(Boolean);
  return [first, rest.join(' ')];
}

function itemOf(state: CaptureState, { key, ticks }: (typeof lists)[number], at: number): Html {
  const [title, detail] = wordsOf(state, key, at);
  const own = { type: 'checkbox', class: 'chk', checked: state[ticks][at], onchange: call('_captureTick', key, at, checked) };
  return html`<label class="li"><input${attributes(own)} /><span class="two"><span class="cut">${title}</span><span class="cut">${detail}</span></span></label>`;
}

/** Draws what was found, every item with its tick. */
export function _captureRenderPreview(): void {
  const [place, footer, { state }] = [find('capturePreview'), find('captureFooter'), shared];
  if (!place || !state) return;
  const filled = lists.filter(({ key }) => state[key].length > 0);
  place.innerHTML =
    html`${filled.map((list) => html`${sectionHead({ title: list.title, count: state[list.key].length })}${state[list.key].map((_, at) => itemOf(state, list, at))}`)}`.text;
  if (footer) footer.hidden = !filled.length;
  _captureUpdateFooter();
}
