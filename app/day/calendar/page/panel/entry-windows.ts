import { rewriteInto } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, facts } from '#core/page/kit.ts';
import { linked } from '#core/page/linked.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { ShownActivity } from '../../shared/activity-routes.ts';
import { wordsOf } from '../../shared/activity-types.ts';
import { labelOfType } from '../activities/card.ts';
import { dayTitle } from './days.ts';
import { answeredBy } from '../google/entries.ts';
import { _actBucket, _actState, type Entry, notesOf, typeOf } from './entries.ts';
import { entryRow, timesOf } from './views.ts';
import { closeButton, closeWindow, openWindow } from './window.ts';

function dayRows(dayKey: string): Html {
  const entries = (_actBucket().get(dayKey) ?? []).toSorted((a, b) => a.startMs - b.startMs);
  return entries.length ? html`${entries.map((entry) => entryRow(entry))}` : empty({ text: 'Nothing scheduled.' });
}

/** A slow calendar's events also come into the window of a day that stands open, and its rows lead to what they name. */
export function redrawDay(): void {
  const dayKey = document.getElementById('actDayRows')?.dataset['day'];
  if (dayKey) rewriteInto('actDayRows', dayRows(dayKey));
}

export function _actDayClick(dayKey: string): void {
  openWindow({
    title: dayTitle(dayKey),
    body: html`<div id="actDayRows" data-day="${dayKey}">${dayRows(dayKey)}</div>`,
    actions: [closeButton('Close'), button({ label: '+ Add task this day', kind: 'primary', press: call('_actAddTask', dayKey) })],
  });
}

/** A click on a chip is that entry's, not the day's. */
export function _actCellClick(dayKey: string, click: Event): void {
  if (!(click.target as Element).closest('.cal-chip')) _actDayClick(dayKey);
}

function link(url: string | undefined): Html | '' {
  return url && /^https?:\/\//i.test(url) ? html`<a href="${url}" target="_blank" rel="noopener noreferrer">${url}</a>` : '';
}

/** Those who are invited, by name; a meeting on the books may hold them as bare texts. */
function invitedTo({ guests, ref }: Entry): string[] {
  const all: unknown[] = guests ?? (Array.isArray(ref?.attendees) ? ref.attendees : []);
  return all.flatMap((one) => (typeof one === 'string' ? one : firstText(Object(one), 'name', 'email')) || []);
}

/** Whom an activity is for, each a press away: who has a visit ahead looks them up from here. */
function whomFor({ contactId, entityType = '', entityId = '', ...activity }: ShownActivity): Html {
  const named: [type: string, id: string | undefined, name: string | undefined][] = [
    ['contact', contactId || entityId, activity._contactName],
    ['company', activity._companyId, activity._companyName],
    [entityType, entityId, activity.entityName],
    ['', '', activity._doneBy],
  ];
  const links = named
    .filter(([, , name]) => name)
    .map(([type, id, name]) =>
      type && id ? html`<button type="button" class="link" onclick="${call('_actOpenRecord', type, id)}">${name}</button>` : html`${name}`,
    );
  return html`${links.map((link, at) => html`${at > 0 && ' · '}${link}`)}`;
}

export function _actOpenRecord(type: string, id: string): void {
  closeWindow();
  void on._openEntityPage(type, id);
}

function detailsOf(entry: Entry): Html {
  const { ref, dateKey, endKey, calName, sub } = entry;
  const block = on._zvCalDetailHtml(entry);
  const lines: [string, unknown][] = [
    ['When', `${dayTitle(dateKey)}${endKey && ` – ${dayTitle(endKey)}`} · ${timesOf(entry)}`],
    ['Type', ref && labelOfType(typeOf(ref))],
    ['Made by', ref?.ruleName && `Rule “${ref.ruleName}”`],
    ['Status', ref && wordsOf(ref.status || 'open')],
    ['Calendar', calName],
    ref ? ['For', sub && whomFor(ref)] : ['Where', sub],
    ['Where', ref?.invitation?.location],
    ['Join', !block && link(ref?.meetingUrl || ref?.joinUrl || entry.meetUrl)],
    ['Link', !block && link(entry.url)],
    ['Guests', !(block && answeredBy(entry).length) && invitedTo(entry).join(', ')],
  ];
  const notes = ref ? notesOf(ref) : !block && entry.description;
  return html`${facts(lines.filter(([, value]) => value))}${notes && html`<p class="cal-notes">${linked(notes)}</p>`}${block}${ref && withOthers(ref)}`;
}

/** What can be done about the others of a meeting. */
function withOthers(activity: Activity): Html | '' {
  const guests = activity.gcalEventId && button({ label: 'Change the guests', small: true, press: call('_zvGcalGuests', activity.id) });
  const answer = on._zvRsvpBtn(activity);
  return (guests || answer) && html`<div class="acts">${answer}${guests}</div>`;
}

function actionsOn({ id }: Activity, isDone: boolean): Html[] {
  return [
    button({ label: 'Delete', icon: 'trash', kind: 'danger', press: call('_actDeleteTask', id) }),
    html`<span class="grow"></span>`,
    closeButton('Close'),
    button({ label: 'Edit', press: call('_actEditTask', id) }),
    button({
      label: isDone ? 'Reopen' : 'Mark done',
      kind: 'primary',
      press: call(isDone ? '_actReopenActivity' : '_actCompleteActivity', id),
      more: { autofocus: true },
    }),
  ];
}

export function _actEventClick(index: number): void {
  const entry = _actState.events[index];
  if (entry?.of) {
    closeWindow();
    on._openEntityPage(entry.of.type, entry.of.id);
  } else if (entry)
    openWindow({
      title: entry.title,
      body: detailsOf(entry),
      actions: entry.ref ? actionsOn(entry.ref, entry.done) : closeButton('Close'),
    });
}
