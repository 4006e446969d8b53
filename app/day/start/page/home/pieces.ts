/** What the home page and the other views of the stage are drawn with. */
import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { button, card, empty, icon, type IconKey, isIcon, pill, row, tryAgain } from '#core/page/kit.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import type { CountBox, DayEntry } from '../../shared/day.ts';
import type { NamedRecord } from '../../shared/records.ts';
import type { RecordRef } from '../../shared/view.ts';

/** A view that could not be read; the same request again takes its place. */
export function unreadView(text: string, said = ''): Html {
  return empty({ text, action: tryAgain(call('_zvsAsk', said)), alert: true });
}

export const iconOf = (name: string | undefined, otherwise: IconKey): Html => icon(isIcon(name) ? name : otherwise);

function metricBox({ label, value, note, warn, go, on: isOn }: CountBox): Html {
  const content = html`<small>${label}</small><b class="num cut">${value}</b><small>${note}</small>`;
  const look = ['zvs-count', warn && 'soon', isOn && 'on'].filter(Boolean).join(' ');
  if (!go)
    return html`<button type="button" class="${look}" title="See your day" onclick="${call('_zvsChip', 'today')}">${content}</button>`;
  return html`<button${attributes({ type: 'button', class: look, title: 'Show only these', 'aria-pressed': String(isOn === true), onclick: call('_zvsDayOnly', go) })}>${content}</button>`;
}

export function metricBoxes(boxes: readonly CountBox[]): Html {
  return html`<div class="zvs-counts">${boxes.map(metricBox)}</div>`;
}

function pressOf({ ref, url }: DayEntry): Call | undefined {
  if (ref) return call('_zvsRec', ref.type, ref.id);
  return url ? call('_zvsLink', url) : undefined;
}

function agendaRow(entry: DayEntry): Html {
  const { time, kind, title, sub, past, done, ackId } = entry;
  const press = pressOf(entry);
  const look = [done && 'done', (done || past) && 'muted'].filter(Boolean).join(' ');
  return row({
    mark: html`<span class="zvs-time num ${look}">${time}${past && !done && html`<small>over</small>`}</span>`,
    title: html`<span class="cut${past && ' muted'}">${title}</span> ${pill(kind, 'muted')}`,
    detail: sub,
    ...(press && { press }),
    ...(past &&
      !done &&
      ackId && {
        actions: button({
          label: '✓ Done',
          small: true,
          press: call('_zvsMeetDone', event, ackId),
          more: { title: 'It happened: take it off the day' },
        }),
      }),
  });
}

export function agendaRows(entries: readonly DayEntry[], most = 99, none = 'Nothing on the calendar.'): Html {
  return entries.length > 0 ? lateRows(entries.slice(0, most), agendaRow, 14) : empty({ text: none });
}

const mostToday = 4;

/** A few rows of today: of a full day, what is still to come. */
export function todayRows(entries: readonly DayEntry[]): Html {
  const next = entries.findIndex(({ past, done }) => !past && !done);
  return agendaRows(entries.slice(Math.max(0, Math.min(next, entries.length - mostToday))), mostToday);
}

export interface Recent extends RecordRef {
  label: string;
  sub?: string | undefined;
}

/** The records that were opened last, each once: one that was renamed stands among the visits under both names. A zone is named after its reader, so it says that it is a zone. */
export function recents(most = 8): Recent[] {
  const visits = on._rvOfMode().filter(({ type, id, label }) => type && type !== 'panel' && id && label);
  const byRecord = Map.groupBy(visits, ({ type, id }) => `${type}:${id}`);
  return [...byRecord.values()]
    .map(([visit]) => visit!)
    .slice(0, most)
    .map(({ type, id, label, sub }) => ({
      type,
      id,
      label: type === 'work_zone' && !/work zone$/i.test(label) ? `${label} - Work Zone` : label,
      sub,
    }));
}

export function recentChips(records: readonly Recent[]): Html {
  const one = ({ type, id, label, sub }: Recent): Html =>
    html`<button type="button" class="chip" onclick="${call('_zvsRec', type, id)}"><span class="cut">${label}${sub && html`<span class="muted"> · ${sub.slice(0, 28)}</span>`}</span></button>`;
  return html`<div class="zvs-chips">${records.map(one)}</div>`;
}

interface RowsAround {
  /** Stands over the rows. */
  about?: Html;
  count?: number;
  /** Said where there are none. */
  none?: string;
}

/** Records under a title of their own; a press opens one. */
export function rowsView(
  title: string,
  records: readonly NamedRecord[],
  { about, count = records.length, none = '' }: RowsAround = {},
): Html {
  const one = ({ type, id, name, sub, tag, figure }: NamedRecord): Html =>
    row({
      title: name,
      detail: sub ?? '',
      press: call('_zvsRec', type, id),
      ...(figure && { figure }),
      ...(tag && { [figure ? 'detailFigure' : 'figure']: html`<span class="zvs-tag">${tag}</span>` }),
    });
  const body = records.length > 0 ? lateRows(records, one, 14) : empty({ text: none });
  return html`<h1 class="zvs-title">${title}</h1>${about}${card({ title: 'Records', count, body })}`;
}

/** The head of a view about one record: what it is over what it is called. */
export function band({ kicker, name }: { kicker: string; name: string }, actions?: Html): Html {
  return html`<header class="zvs-head"><small class="muted">${kicker}</small><h1>${name}</h1>${actions && html`<span class="zvs-acts">${actions}</span>`}</header>`;
}

const today = localFormat(undefined, { weekday: 'long', month: 'long', day: 'numeric' });

/** Greets the user over the widgets of the dashboard. */
export function greet(subtitle = 'Type below. A name, or what you want done.'): Html {
  const now = new Date();
  const words = now.getHours() < 12 ? 'Good morning' : now.getHours() < 18 ? 'Good afternoon' : 'Good evening';
  return html`<div class="zvs-greet">${icon('logo')}<p class="muted">${words}. ${today.format(now)}</p><h1>What do you need to do?</h1><p class="muted">${subtitle}</p></div>`;
}

// What the views of other features are made with beside the kit.

export const viewTitle = (text: string): Html => html`<h1 class="zvs-title">${text}</h1>`;
export const chipRow = (chips: Html | Html[]): Html => html`<p class="zvs-chips">${chips}</p>`;
/** The buttons that end a view. */
export const goRow = (buttons: Html | Html[]): Html => html`<p class="zvs-go">${buttons}</p>`;
/** A home's photo; the house behind it shows where there is none. */
export const homePicture = (thumb: string | undefined): Html =>
  html`<span class="zvs-home" aria-hidden="true">${icon('home', 's')}${thumb && html`<img src="${thumb}" alt="" loading="lazy" onerror="${call('_portraitFailed', element)}" />`}</span>`;

/** A walkthrough with what it makes beside it. */
export const besides = (head: Html, work: Html, preview: Html): Html =>
  html`<div class="zvs-wide">${head}<div class="zvs-sides"><div>${work}</div><aside class="zvs-preview">${preview}</aside></div></div>`;
