/** The home value board: everybody whom the agent put in a home, what that home is worth, and the monthly mail. */
import { ask } from '#core/page/ask.ts';
import { call, checked, expose, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, figure, openTable, pill, tryAgain, waitingRows, type Column } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { shownForm } from '#book/records/shared/calendar-day.ts';
import { fullMoney, shortMoney } from '#book/records/shared/short-money.ts';
import * as routes from '../../shared/home-value.ts';
import type { HomeValueRow, RefiVerdict, UnusedTransaction } from '../../shared/home-value.ts';
import './board.css';

interface BoardState {
  loaded: boolean;
  rows: HomeValueRow[];
  notes: UnusedTransaction[];
  err: string;
  /** The ticked rows, by key. */
  sel: { [key: string]: true };
  busy: '' | 'refresh' | 'queue';
  /** How the last refresh or queue went. */
  result: Html | null;
}
export const _hvState: BoardState = { loaded: false, rows: [], notes: [], err: '', sel: {}, busy: '', result: null };

declare module '#core/page/handlers.ts' {
  interface Handlers {
    readonly _hvState: BoardState;
  }
}
expose({ _hvState });

const percent = (rate: number): string => `${rate.toFixed(2)}%`;
/** What this week's rate means for a client, as their mail words it. */
export function _hvRefiPill(refi: RefiVerdict | undefined): Html {
  if (!refi || refi.verdict === 'none') return html`<span class="muted">—</span>`;
  const said = (words: string, title = ''): Html => html`<span${attributes({ class: 'muted', title: title || undefined })}>${words}</span>`;
  if (refi.verdict === 'save') {
    const title = `Their balance at this week’s ${percent(refi.rateNow)}, over the months they have left`;
    return html`<span title="${title}">${pill(`Refi ≈ ${fullMoney(refi.save)}/mo less`, 'green')}</span>`;
  }
  if (refi.verdict === 'keep')
    return said(
      `Keep their ${percent(refi.theirs)}`,
      `This week’s ${percent(refi.rateNow)} is above the ${percent(refi.theirs)} they locked`,
    );
  return said(`This week ${percent(refi.rateNow)}`);
}

const rowPx = 32;
const none = html`<span class="muted">—</span>`;
const amount = (value: number | undefined): Html => (value === undefined ? none : figure(shortMoney(value)));
const columns: Column<HomeValueRow>[] = [
  {
    key: 'name',
    label: 'Client',
    width: 170,
    most: 240,
    write: ({ name, contactId }) =>
      html`<button type="button" class="hv-open" onclick="${call('_openEntityPage', 'contact', contactId)}">${name}</button>`,
  },
  {
    key: 'home',
    label: 'Home',
    width: 190,
    most: 300,
    write: ({ address, city, propertyId }) =>
      html`<button type="button" class="hv-open" onclick="${call('_openEntityPage', 'property', propertyId)}">${address}</button> <span class="muted">${city}</span>`,
  },
  {
    key: 'bought',
    label: 'Bought',
    width: 150,
    end: true,
    write: ({ price, date, sideUnknown }) =>
      html`<span${attributes({ title: sideUnknown && 'The transaction names no side' })}>${figure([price && shortMoney(price), date && shownForm(date)].filter(Boolean).join(' · ') || '—')}</span>`,
  },
  // In a small window what can be switched stays in view, and the last figures are a scroll away.
  {
    key: 'monthly',
    label: 'Each month',
    width: 110,
    write: ({ key, name, monthly, queuedThisMonth }) => {
      const box = {
        type: 'checkbox',
        class: 'chk',
        checked: monthly,
        'aria-label': `Mail ${name} each month`,
        onchange: call('_hvMonthly', key, checked),
      };
      return html`<span class="hv-month"><input${attributes(box)} /> ${queuedThisMonth && html`<span class="muted">queued</span>`}</span>`;
    },
  },
  {
    key: 'value',
    label: 'Worth',
    width: 100,
    end: true,
    write: ({ report }) => (report?.noValue ? html`<span class="muted" title="${report.noValue}">no number</span>` : amount(report?.value)),
  },
  {
    key: 'equity',
    label: 'Equity',
    width: 90,
    end: true,
    write: ({ report }) => html`<span${attributes({ title: report?.assumed?.join(', ') || undefined })}>${amount(report?.equity)}</span>`,
  },
  { key: 'gain', label: 'Gain', width: 90, end: true, write: ({ report }) => amount(report?.gain) },
  { key: 'refi', label: 'Rate', width: 180, write: ({ report }) => _hvRefiPill(report?.refi) },
];

export async function _hvLoad(force = false): Promise<void> {
  const mount = document.getElementById('hvMount');
  if (!mount) return;
  if (!_hvState.loaded || force)
    mount.innerHTML = waitingRows({ title: 'Finding everyone you have put in a home…', rows: 6, marks: false }).text;
  const answer = await ask(routes.homeValueClients, {});
  const { rows, notes } = answer.ok ? answer : { rows: [], notes: [] };
  Object.assign(_hvState, { loaded: true, rows, notes, err: answer.ok ? '' : answer.error || 'could not read your past clients' });
  _hvPaint();
}

export async function _hvRefresh(): Promise<void> {
  const keys = Object.keys(_hvState.sel);
  Object.assign(_hvState, { busy: 'refresh', result: null });
  _hvPaint();
  const answer = await ask(routes.refreshHomeValues, { keys: keys.length ? keys : null });
  _hvState.busy = '';
  if (answer.ok) {
    const failed = answer.failed.map(({ name, why }) => `${name} — ${why}`).join(' · ');
    Object.assign(_hvState, {
      rows: answer.rows,
      notes: answer.notes,
      result: failed ? html`<p class="late">Could not read: ${failed}</p>` : null,
    });
  } else _hvState.err = answer.error || 'the refresh failed';
  _hvPaint();
}

function outcome({ queued, skipped }: Extract<NonNullable<typeof routes.queueHomeValues.answer>, { ok: true }>): Html {
  const without = queued.filter(({ noValue }) => noValue).map(({ name }) => name);
  const left = skipped.map(({ name, why }, at) => html`${at > 0 && ' · '}<b>${name}</b> (${why})`);
  const first = queued.length
    ? html`<b class="ok">${queued.length} held for review in Scheduled Emails</b>
        ${button({ label: 'Open Scheduled ↗', kind: 'primary', small: true, press: call('_schedHeld') })}`
    : html`<b>Nothing queued.</b>`;
  return html`<div class="hv-result${queued.length ? ' done' : ''}"><p>${first}</p>
    ${without.length > 0 && html`<p>No number this month for ${without.join(', ')} — the email says so and gives the rate and the area instead.</p>`}
    ${left.length > 0 && html`<p>Left out: ${left}</p>`}</div>`;
}

export async function _hvQueueGo(): Promise<void> {
  const keys = Object.keys(_hvState.sel);
  if (!keys.length) return;
  Object.assign(_hvState, { busy: 'queue', result: null });
  _hvPaint();
  const answer = await ask(routes.queueHomeValues, { keys });
  _hvState.busy = '';
  if (answer.ok) {
    Object.assign(_hvState, { result: outcome(answer), sel: {} });
    const board = await ask(routes.homeValueClients, {});
    if (board.ok) Object.assign(_hvState, { rows: board.rows, notes: board.notes });
  } else _hvState.err = answer.error || 'could not queue them';
  _hvPaint();
}

export async function _hvMonthly(key: string, isOn: boolean): Promise<void> {
  const answer = await ask(routes.setHomeValueMonthly, { key, on: isOn });
  if (!answer.ok) {
    on.showToast({ kind: 'error', title: 'Could not save that', msg: answer.error || 'not saved' });
    return _hvPaint();
  }
  const propertyId = _hvState.rows.find((row) => row.key === key)?.propertyId;
  for (const row of _hvState.rows) if (row.key === key) row.monthly = isOn;
  // Of a couple, only one has the mail about their home.
  const others = _hvState.rows.filter((row) => isOn && row.monthly && row.key !== key && row.propertyId === propertyId);
  for (const row of others) row.monthly = false;
  if (others.length) _hvPaint();
  on.showToast({ kind: 'success', title: isOn ? 'Every month, held for your review' : 'Monthly email off' });
}

/** The buttons follow the ticks without a new table. */
function paintBar(): void {
  const bar = document.getElementById('hvBar');
  if (!bar) return;
  const { sel, busy, rows } = _hvState;
  const ticked = Object.keys(sel).length;
  const read = busy === 'refresh' ? 'Reading the values…' : ticked ? `Refresh ${ticked}` : 'Refresh all';
  bar.innerHTML =
    html`${button({ label: read, icon: 'refresh', small: true, disabled: busy !== '' || !rows.length, press: call('_hvRefresh') })}
    ${button({
      label: busy === 'queue' ? 'Writing the emails…' : `Queue ${ticked ? counted(ticked, 'email') : 'emails'}`,
      small: true,
      disabled: busy !== '' || !ticked,
      press: call('_hvQueueGo'),
      more: { title: ticked ? undefined : 'Tick the clients who are to have one' },
    })}`.text;
}

export function _hvPaint(): void {
  const mount = document.getElementById('hvMount');
  if (!mount) return;
  const { rows, notes, err, result, sel } = _hvState;
  const unused =
    notes.length > 0 &&
    html`<details class="hv-notes"><summary>${counted(notes.length, 'closed transaction')} could not be used</summary>${notes.map(({ name, why }) => html`<p><b>${name}</b>: ${why}</p>`)}</details>`;
  const failure = err && empty({ text: html`<span class="late">${err}</span>`, action: tryAgain(call('_hvLoad', true)), alert: true });
  const why = rows.length
    ? `${counted(rows.length, 'client')} you put in a home. Each email is held for you to read before it goes.`
    : 'Everyone you put in a home, with what it is worth.';
  mount.innerHTML = html`<div class="tools"><span>${why}</span><span class="grow"></span><span id="hvBar"></span></div>
    ${failure}${result}${unused}<div id="hvTable"></div>`.text;
  paintBar();
  const place = document.getElementById('hvTable');
  if (!place || (err && !rows.length)) return;
  // No taller than its rows, and scrolling within the window.
  place.style.height = `min(64vh, ${(Math.max(rows.length, 2) + 1) * rowPx + rowPx / 2}px)`;
  openTable(place, {
    label: 'Past clients and their homes',
    columns,
    rows: { count: rows.length, at: (index) => rows[index], key: ({ key }) => key },
    ticked: new Set(Object.keys(sel)),
    selected(keys) {
      _hvState.sel = Object.fromEntries([...keys].map((key) => [key, true as const]));
      paintBar();
    },
    empty: html`Nobody yet. A closed transaction with its buyer and home, or the owner on a home, brings them here.`,
  });
}
