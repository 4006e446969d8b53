import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, icon, row, tryAgain, waitingRows } from '#core/page/kit.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { markZoneSeen } from '../../shared/zone.ts';
import { roomInbox, verbOf, type ZoneEvent } from '../../shared/room-inbox.ts';

const most = 200;

/** Whether an event is among those that a tile of the zone's page counts: what waits, what is new, or readers' visits. */
function passes(event: ZoneEvent, filter: string): boolean {
  if (filter === 'unanswered') return !event.isTheirs && (event.kind === 'question' ? !event.answered : event.quoteOpen === true);
  if (filter === 'new') return event.kind !== 'view' && event.isNew === true;
  return !filter || (event.kind === filter && !event.byOwnSide);
}

/** Leads to the entry on the Shares page, where it can be answered. */
function line(event: ZoneEvent): Html {
  const { roomId = '', kind, name, text, taskLabel, formTitle, label, at } = event;
  const mark = icon(kind === 'question' ? 'help' : 'globe');
  return row({
    title: `${name?.trim() || 'Someone'} ${verbOf(event)}`,
    detail: text || taskLabel || formTitle || label || '',
    detailFigure: nearDay(at),
    mark,
    press: call('_saRiFocus', roomId, at),
  });
}

/** Opens the list of what readers did in a zone, or closes it; `open` opens it in any case. */
export async function _edZoneActToggle(button: HTMLElement | null, zoneId: string, open = false): Promise<void> {
  const place = document.getElementById(`edZoneAct_${zoneId}`);
  if (!place) return;
  const closes = !open && !place.hidden && place.innerHTML !== '';
  if (button) button.textContent = closes ? 'Show activity' : 'Hide activity';
  place.hidden = closes;
  if (closes) return;
  place.innerHTML ||= waitingRows({ rows: 3 }).text;
  const answer = await ask(roomInbox, {});
  const filter = on._edZoneActFilt[zoneId] ?? '';
  const events = answer.ok ? (answer.items ?? []).filter((event) => event.roomId === zoneId && passes(event, filter)) : [];
  const none = answer.ok
    ? empty({ text: filter ? 'Nothing of this kind yet.' : 'Nobody has been here yet.' })
    : empty({ text: answer.error, action: tryAgain(call('_edZoneActToggle', null, zoneId, true)), alert: true });
  place.innerHTML = events.length ? html`${events.slice(0, most).map(line)}`.text : none.text;
  // Who reads the whole list, or all that is new, has seen it.
  if ((!filter || filter === 'new') && events.some(({ isNew }) => isNew)) void ask(markZoneSeen, { id: zoneId });
}
