/** Who comes along on a showing day, and the page that they share. */
import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Call, type Html } from '#core/page/html.ts';
import { button, empty, pill, row } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { linkRecords } from '#book/records/shared/record-routes.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { isCalledOff } from '#packs/events/shared/event.ts';
import { eventAttendees, type TeamPerson } from '#packs/events/shared/routes.ts';
import { zoneForDay, type DayZone, type ZoneOfDay } from '#packs/homes/shared/buyer-zone.ts';
import { _roomPreviewUrl } from '#zones/hub/shared/addresses.ts';
import { dayPageKept, type ShowingDay } from '../../shared/showing-day.ts';
import { _sdPeopleHtml, _sdPublishHtml } from './draw.ts';
import { _sdPeopleList, _sdRec, holdPeople } from './hand.ts';

const type = 'showing_day';
const mostHits = 6;

/** Nothing when they could not be read. */
export async function readPeople(recordId: string): Promise<TeamPerson[] | undefined> {
  const answer = await ask(eventAttendees, { recordId });
  return answer.ok ? answer.attendees : undefined;
}

/** Where the page of a day is changed, if not here; its key stays with whoever published it, while its links come along. */
export async function readKept({ id, zevirLinks, zevirToken }: Partial<ShowingDay>): Promise<string> {
  if (!id || !zevirLinks || zevirToken) return '';
  const answer = await ask(dayPageKept, { id });
  return answer.ok ? answer.kept : '';
}

/** Draws who is coming anew, and nothing else: what is typed in the rows stays. */
export async function _sdPeopleRefresh(dayId: string): Promise<void> {
  const people = await readPeople(dayId);
  if (_sdRec?.id !== dayId) return;
  holdPeople(people ?? []);
  const drawn = document.createElement('div');
  drawn.innerHTML = _sdPeopleHtml(dayId, people).text;
  document.getElementById('sdPeople')?.replaceChildren(...drawn.querySelector('#sdPeople')!.childNodes);
  drawInto('sdPubWrap', _sdPublishHtml(dayId, _sdRec, people));
}

const found = typedSearch(
  180,
  (q) => ask(recordSearch, { type: 'contact', q, mode: 'work' }),
  (answer, q) => {
    const dayId = _sdRec?.id ?? '';
    const hits = answer.ok ? answer.results.filter(({ otherSide }) => !otherSide).slice(0, mostHits) : [];
    const one = ({ id, name, sub }: (typeof hits)[number]): Html =>
      row({ title: name, detail: sub, press: call('_sdPersonLink', dayId, id) });
    const nobody = answer.ok ? `Nobody called “${q}” is on file.` : answer.error;
    drawInto('sdPersonHits', hits.length ? html`${hits.map(one)}` : empty({ text: nobody }));
  },
);
export function _sdPersonFind(): void {
  const words = document.querySelector<HTMLInputElement>('#sdPersonQ')?.value.trim() ?? '';
  if (words.length > 1) return found.search(words);
  found.cancel();
  drawInto('sdPersonHits', html``);
}

export async function _sdPersonLink(dayId: string, contactId: string): Promise<void> {
  const answer = await ask(linkRecords, { type, action: 'link', fromId: dayId, toId: contactId });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not add them', msg: answer.error || 'could not link' });
  const box = document.querySelector<HTMLInputElement>('#sdPersonQ');
  if (box) box.value = '';
  _sdPersonFind();
  await _sdPeopleRefresh(dayId);
  await _sdZoneLine(dayId, true);
}

/** The Rudi Zadu that somebody joined because they were put on a day here, by the day and the contact. */
const joinedHere = new Map<string, DayZone>();

/** Whoever was put on the day by mistake must not keep the page of those who come. */
async function leaveZone(dayId: string, contactId: string): Promise<void> {
  const zone = joinedHere.get(`${dayId} ${contactId}`);
  if (!zone) return;
  joinedHere.delete(`${dayId} ${contactId}`);
  const answer = await ask(linkRecords, { type: 'buyer_zone', action: 'unlink', fromId: zone.id, toId: contactId });
  const title = answer.ok ? `Off ${zone.name || 'their Rudi Zadu'} too` : `Still on ${zone.name || 'their Rudi Zadu'}`;
  showToast({ kind: answer.ok ? 'info' : 'error', title, msg: answer.ok ? 'They had joined it with this day.' : answer.error });
}

export async function _sdPersonUnlink(dayId: string, contactId: string): Promise<void> {
  const answer = await ask(linkRecords, { type, action: 'unlink', fromId: dayId, toId: contactId });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not remove them', msg: answer.error });
  await leaveZone(dayId, contactId);
  await _sdPeopleRefresh(dayId);
  await _sdZoneLine(dayId);
}

const isAhead = (day: ShowingDay | null): boolean => !isCalledOff(day ?? {}) && (day?.date || '9999') >= localDay(new Date());

/**
 * Says on which Rudi Zadu the day's people are, and what comes next for it. Who has none gets one, but not by a look at a day
 * that is behind them: they may have bought since.
 */
export async function _sdZoneLine(dayId: string, ensure: boolean = isAhead(_sdRec)): Promise<void> {
  if (!document.getElementById('sdZoneLine')) return;
  const answer = await ask(zoneForDay, { id: dayId, ...(ensure && { ensure: '1' }) });
  if (answer.ok && answer.zone) for (const { id } of answer.joined) joinedHere.set(`${dayId} ${id}`, answer.zone);
  if (_sdRec?.id === dayId) drawInto('sdZoneLine', answer.ok ? zoneLine(answer) : html``);
}

/** Opens the builder of a Rudi Zadu's page. */
export async function _bzFullBuilder(zoneId: string): Promise<void> {
  await on._roomOpen(zoneId, 'buyer_zone', {});
}

function zoneLine({ zone, created, joined }: ZoneOfDay): Html {
  if (!zone && _sdPeopleList.length) return html``;
  if (!zone) return html`<span class="muted">⌂ Their Rudi Zadu is made the moment someone is added above.</span>`;
  const { id, name, live, url, pk } = zone;
  const news = created ? ' — made for them just now' : joined.length ? ` — ${joined.length} added to it` : '';
  const link = (label: string, press: Call): Html => html` · ${button({ label, small: true, press })}`;
  const look = _roomPreviewUrl(`${url}&preview=1`, pk);
  const seen = live && url && html` · <a class="btn small" href="${look}" target="_blank" rel="noopener noreferrer">See it ↗</a>`;
  return html`⌂ <b>${name || 'Rudi Zadu'}</b> ${live ? pill('LIVE', 'green') : pill('NOT PUBLISHED', 'muted')}${news}${link('Open the zone', call('_openEntityPage', 'buyer_zone', id))}${link(live ? 'Update the page' : 'Build & publish the page', call('_bzFullBuilder', id))}${seen}
    <span class="muted"> — this day’s ratings show there once the Vozi Zevir comes back.</span>`;
}
