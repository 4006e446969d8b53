/** The first card of a record's page: where it stands, what can be done next, what was done and what comes. */
import { ask } from '#core/page/ask.ts';
import { call, on, wrap } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { isTableName } from '#core/shared/records.ts';
import { _lmPos, _lmSetPos, peersOf } from '#book/record-page/shared/grid.ts';
import type { LayoutEntry } from '#book/record-page/shared/layout.ts';
import { type RecordAction, type RecordStep, type RecordSummary, recordSummary } from '../../shared/records.ts';
import type { RecordRef, ViewState } from '../../shared/view.ts';
import { act } from '../stage/actions.ts';
import { cameFrom, goToStage, isOn } from '../stage/stage.ts';
import { ST } from '../stage/state.ts';
import { openUpdate } from '../stage/update.ts';

const card = 'at_a_glance';
/** They have cards of their own on the record's page. */
const elsewhere = new Set<RecordAction['key']>(['open', 'qa', 'feedback', 'likes', 'texts', 'listings']);
const mostDone = 6;
/** The summaries of the cards that were drawn, by the cards' keys. */
export const _zvsGlance: Record<string, RecordSummary> = {};

const dayMs = 86_400_000;
const short: Intl.DateTimeFormatOptions = { month: 'short', day: 'numeric' };

/** A day in words: "Tomorrow", "Mar 4". */
export function when(text: string, now: Date = new Date()): string {
  if (!text) return '';
  const day = new Date(/^\d{4}-\d\d-\d\d$/.test(text) ? `${text}T00:00` : text);
  if (Number.isNaN(day.getTime())) return text.slice(0, 10);
  const midnight = (of: Date): number => new Date(of.getFullYear(), of.getMonth(), of.getDate()).getTime();
  const days = Math.round((midnight(day) - midnight(now)) / dayMs);
  const near = { '-1': 'Yesterday', '0': 'Today', '1': 'Tomorrow' }[String(days)];
  return near ?? day.toLocaleDateString(undefined, day.getFullYear() === now.getFullYear() ? short : { ...short, year: 'numeric' });
}

function step({ when: day, kind, title, ref }: RecordStep): Html {
  // A call that was only logged is called "Call".
  const told = title === kind ? title : html`<span class="muted">${kind}</span> · ${title}`;
  const words = html`<span class="num">${when(day)}</span><span class="cut">${told}</span>`;
  if (!ref) return html`<div class="zvs-step">${words}</div>`;
  return html`<button type="button" class="zvs-step" onclick="${call('_zvsRec', ref.type, ref.id)}">${words}</button>`;
}
export const nextRows = (rows: readonly RecordStep[]): Html =>
  rows.length > 0 ? html`${rows.map(step)}` : html`<p class="zvs-step muted">Nothing scheduled.</p>`;

export function glanceHtml({ stands, actions, done, next }: RecordSummary, key: string): Html {
  const offered = actions.filter((one) => !elsewhere.has(one.key));
  const action = (one: RecordAction, at: number): Html =>
    button({
      label: one.label,
      small: true,
      kind: at ? 'line' : 'primary',
      press: call('_zvsGlanceDo', key, one.key),
      more: { title: one.why },
    });
  return html`<div class="zvs-glance">${stands && html`<p>${stands.text}<br /><small class="muted">${stands.source}</small></p>`}
    <p class="zvs-chips">${offered.map(action)}</p>
    <div class="zvs-halves">
      <div><b>What’s been done</b>${done.length > 0 ? done.slice(0, mostDone).map(step) : html`<p class="zvs-step muted">Nothing logged yet.</p>`}</div>
      <div><b>Next up</b>${nextRows(next)}</div>
    </div></div>`;
}

/** The record that an action is about, from which Back leads to its page. */
interface RecordView extends ViewState, RecordRef {
  view: 'extrec';
  d: RecordSummary;
}

function atOnce(key: string, { type, id, name, email, companyId }: RecordSummary): boolean {
  if (key === 'note') on._zvNoteOpen({ type, id, record: {}, label: name });
  else if (key === 'email') void on._mailCompose({ mode: 'new', to: email, title: name, subject: '', companyId });
  else return false;
  return true;
}

export async function _zvsGlanceDo(key: string, action: RecordAction['key']): Promise<void> {
  const summary = _zvsGlance[key];
  if (!summary || atOnce(action, summary) || !(await goToStage())) return;
  const { type, id } = summary;
  cameFrom({ view: 'extrec', type, id, d: summary } as RecordView);
  await _zvsDo(action);
}

/** Does something with the record that the stage was opened from. */
export async function _zvsDo(action: RecordAction['key']): Promise<void> {
  const d = (ST.cur as Partial<RecordView> | null)?.d;
  if (!d?.actions || atOnce(action, d)) return;
  const { type, id, name } = d;
  if (action === 'update') return openUpdate(type, id);
  if (action === 'open') return void on._openEntityPage(type, id);
  await act(action, {
    id,
    type,
    ...(type === 'contact' && { contactId: id }),
    ...(action === 'seller_page' && { who: name }),
    ...(d.buyer?.zone && { zoneId: d.buyer.zone.id }),
  });
}

declare module '#core/page/sections.ts' {
  interface CardContext {
    glance?: RecordSummary;
  }
}
registerSection({
  type: card,
  label: 'At a glance',
  desc: 'Where the record stands, what to do next and what was done',
  defaultSize: { w: 12, h: 3 },
  tables: ['activity', 'note', 'opportunity'],
  async loadEntity({ type, id }) {
    const answer = isTableName(type) ? await ask(recordSummary, { type, id }) : undefined;
    return answer?.ok ? { glance: answer } : {};
  },
  renderEntity({ glance, id, _idp = '' }) {
    if (!glance) return '';
    const key = `${_idp}${id}`;
    _zvsGlance[key] = glance;
    return glanceHtml(glance, key);
  },
});

/** Puts the card first on a record's page, for those who have the start page. One that was taken off stays in the layout, switched off. */
export function _zvsGlanceSeed(type: string, layout: LayoutEntry[]): LayoutEntry[] {
  if (!isOn() || !Array.isArray(layout) || type === 'opportunity' || layout.some((entry) => entry.type === card)) return layout;
  const page = layout.find((entry) => entry.type === '__pages')?.pages?.[0]?.id ?? layout.find((entry) => entry.page)?.page;
  const seeded: LayoutEntry = { type: card, enabled: true, w: 12, h: 3, x: 1, y: 1, ...(page && { page }) };
  const moved = structuredClone(layout);
  for (const entry of peersOf(moved, seeded)) {
    const { x, y } = _lmPos(entry, page ?? '');
    // One without a place of its own goes below the others by itself.
    if (y > 0) _lmSetPos(entry, page ?? '', x, y + 3);
  }
  return [seeded, ...moved];
}
wrap('loadEntityLayout', 'start', (before) => async (type, scope) => {
  const layout = await before(type, scope);
  return scope === 'room' ? layout : _zvsGlanceSeed(type, layout);
});
