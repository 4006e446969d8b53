import { call, element, event } from '#core/page/handlers.ts';
import { attributes, html, trusted, type Html } from '#core/page/html.ts';
import { button, empty, field, iconButton, pill, row, sectionHead, textArea } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { unread } from '#core/page/unread-card.ts';
import type { TeamPerson } from '#packs/events/shared/routes.ts';
import { minutesOf, timeOf } from '../../shared/clock.ts';
import { hm as _sdFmt } from '../../shared/day-mails.ts';
import type { Hosted, ShowingDay, Stop } from '../../shared/showing-day.ts';
import { isPageBehind, usualMins } from '../../shared/stops.ts';
import { _SD_MAX_STOPS, _sdRec, _sdStops, heldFields, isUnsaved, pageKept } from './hand.ts';

export { _sdFmt };

/** The rows whose details are open, by stop. */
export const openStops: Set<string> = new Set();

const minsOf = ({ mins }: Stop): number => mins || usualMins;
const endOf = (stop: Stop): string => timeOf(((minutesOf(stop.at) ?? 0) + minsOf(stop)) % (24 * 60));

/** From when to when a day goes; empty while no stop has a time. */
export function _sdSpan(stops: readonly Stop[]): string {
  const timed = stops.filter(({ at }) => at).toSorted((a, b) => a.at!.localeCompare(b.at!));
  const last = timed.at(-1);
  return last ? `${_sdFmt(timed[0]!.at)} – ${_sdFmt(endOf(last))}` : '';
}

export function _sdCountLabel(stops: readonly Stop[]): string {
  return [counted(stops.length, 'home'), _sdSpan(stops)].filter(Boolean).join(' · ');
}

/** What a row says of its stop while it is folded. */
export function bandOf(stop: Stop): { title: string | Html; sub: string; when: string } {
  const { address, town, headline, at } = stop;
  return {
    title: address || html`<span class="muted">New stop</span>`,
    sub: [town, headline].filter(Boolean).join(' · '),
    when: at ? `${_sdFmt(at)} · ${minsOf(stop)} min` : '',
  };
}

function stopRow(stop: Stop, at: number): Html {
  const { address = '', town, headline, blurb, photo, agentContactId, listingId = '', listingType = '' } = stop;
  const { title, sub, when } = bandOf(stop);
  const isOpen = openStops.has(stop.id);
  const id = (stem: string): string => `sd_${stem}_${at}`;
  const changed = call('_sdHdrRefresh', at);
  const held = Object.entries(heldFields).map(
    ([stem, name]) => html`<input${attributes({ type: 'hidden', id: id(stem), value: stop[name] ?? '' })} />`,
  );
  const box = {
    id: id('addr'),
    role: 'combobox',
    'aria-autocomplete': 'list',
    'aria-expanded': 'false',
    'aria-controls': id('dd'),
    placeholder: 'Street and number',
    onkeydown: call('_sdPlaceKey', event, at),
    onblur: call('_sdPlaceHide', at),
  };
  const linked = listingId
    ? button({ label: 'Open the home', small: true, press: call('_openEntityPage', listingType || 'on_market', listingId) })
    : html`<span class="muted">Saving finds this home on file, or adds it.</span>`;
  // A showing that another agent booked is of a home of the user's own.
  const heard =
    listingId &&
    !agentContactId &&
    !_sdRec?.hosted &&
    html`<p class="hint">Nobody is set to hear what is said of this home: its record names no agent.</p>`;
  return html`<div class="sd-stop" data-sdrow="${at}" ondragover="${call('_sdPhotoOver', event)}" ondrop="${call('_sdPhotoDrop', event, at)}">
    <div class="li">
      <span class="num sd-when" id="${id('hwhen')}">${when}</span>
      <span class="two"><span id="${id('hdr')}" class="cut">${title}</span><span id="${id('hsub')}" class="cut">${sub}</span></span>
      ${button({ label: isOpen ? 'Details ▴' : 'Details ▾', small: true, press: call('_sdStopToggle', at, element), more: { 'aria-expanded': String(isOpen), 'aria-controls': id('body') } })}
      ${iconButton({ label: `Take ${address || 'this stop'} off the day`, icon: 'close', small: true, press: call('_sdStopDrop', at) })}
    </div>
    <div id="${id('body')}" class="sd-body" ${!isOpen && trusted('hidden')}>
      ${held}
      <div class="form">
        ${field({ label: 'Address', over: true, full: true, value: address, input: call('_sdPlaceType', at), more: box })}
        ${field({ label: 'Starts', over: true, type: 'time', value: stop.at ?? '', input: changed, more: { id: id('at') } })}
        ${field({ label: 'Minutes', over: true, type: 'number', value: stop.mins ?? usualMins, input: changed, more: { id: id('mins'), min: 5, step: 5 } })}
        ${field({ label: 'Town', over: true, value: town ?? '', input: changed, more: { id: id('town') } })}
        ${field({ label: 'In a few words', over: true, value: headline ?? '', input: changed, more: { id: id('head') } })}
        ${textArea({ label: 'About this home, for your buyers', over: true, value: blurb ?? '', input: changed, more: { id: id('blurb') } })}
      </div>
      <div id="${id('dd')}" class="pop sd-places" popover="manual" role="listbox" aria-label="Homes on file"></div>
      <div class="acts sd-acts">
        ${photo && html`<img src="${photo}" alt="" />`}
        <label class="btn small">${photo ? 'Another photo' : 'Add a photo'}<input type="file" accept="image/*" class="unseen" onchange="${call('_sdPhotoPicked', element, at)}" /></label>
        ${button({ label: 'Pick from your homes', small: true, press: call('_sdPickListing', at) })}${linked}
      </div>
      ${heard}
    </div>
  </div>`;
}

export function _sdRowsHtml(stops: readonly Stop[]): Html {
  return stops.length ? html`${stops.map(stopRow)}` : html`${empty({ text: 'No home is on this day yet.' })}`;
}

/** The homes of the day along its hours; those without a time are not on it. */
export function _sdTimelineHtml(stops: readonly Stop[]): Html {
  const timed = stops.filter(({ at }) => minutesOf(at) !== undefined).toSorted((a, b) => minutesOf(a.at)! - minutesOf(b.at)!);
  if (timed.length < 2) return html``;
  const start = minutesOf(timed[0]!.at)!;
  const length = Math.max(...timed.map((stop) => minutesOf(stop.at)! + minsOf(stop))) - start;
  const percent = (mins: number): string => `${Math.round((mins / length) * 1000) / 10}%`;
  return html`${timed.map((stop, at) => {
    const says = `${_sdFmt(stop.at)} ${stop.address || stop.headline || 'A home'}`;
    return html`<li style="left:${percent(minutesOf(stop.at)! - start)};width:${percent(minsOf(stop))}" title="${says}"><span class="num">${at + 1}</span><span class="unseen">${says}</span></li>`;
  })}`;
}

export function _sdPeopleHtml(dayId: string, people: readonly TeamPerson[] | undefined): Html {
  if (!people) return html`<div id="sdPeople">${unread('Who is coming', 'sd_stops')}</div>`;
  const chips = people.map(
    ({ id, name, email }) =>
      html`<span class="sd-person">${button({ label: name || email, small: true, press: call('_openEntityPage', 'contact', id) })}${iconButton({ label: `Take ${name || email} off the day`, icon: 'close', small: true, press: call('_sdPersonUnlink', dayId, id) })}</span>`,
  );
  return html`<div id="sdPeople" class="sd-people">${people.length ? chips : html`<span class="muted">Nobody yet.</span>`}</div>
    <div class="sd-find">${field({ label: 'Add somebody', bare: true, type: 'search', input: call('_sdPersonFind'), more: { id: 'sdPersonQ', placeholder: 'Add somebody by name' } })}
    <div id="sdPersonHits"></div></div>`;
}

export function _sdPublishHtml(dayId: string, day: ShowingDay, people: readonly TeamPerson[] = []): Html {
  const { zevirToken, zevirClosedAt, zevirLinks = {}, zevirAgentUrl = '', zevirPreviewUrl = '' } = day;
  const isBehind = isPageBehind(
    day,
    people.filter(({ type }) => type === 'contact'),
  );
  const live = isBehind ? pill('Changed since', 'amber') : pill('Live', 'green');
  const isElsewhere = !zevirToken && Boolean(day.zevirLinks);
  const isPublished = Boolean(zevirToken) || isElsewhere;
  const state = !isPublished ? pill('Not published', 'muted') : zevirClosedAt ? pill('Closed', 'amber') : live;
  const publish = button({
    label: zevirToken && !zevirClosedAt ? 'Update the Vozi Zevir' : 'Publish the Vozi Zevir',
    small: true,
    ...(!isPublished && { kind: 'primary' }),
    press: call('_sdPublishDay', dayId),
    more: { id: 'sdPublish' },
  });
  const linkRow = (title: string, detail: string, link: string): Html =>
    row({
      title,
      detail,
      actions: html`<a class="btn small" href="${link}" target="_blank" rel="noopener noreferrer" aria-label="Open: ${title}">Open</a>
        ${button({ label: 'Copy link', small: true, press: call('_sdfCopyLink', link), more: { 'aria-label': `Copy link: ${title}` } })}`,
    });
  const host = day.hosted && (day.hosted.agentName || day.hosted.agentEmail || 'The visiting agent');
  const agentLink: [string, string] = host ? [host, 'Their page, with a link for their buyers'] : ['You', 'You may rate the homes too'];
  const named = Object.entries(zevirLinks).map(([id, link]) =>
    linkRow(people.find((one) => one.id === id)?.name || 'A buyer', 'Their own link, to rate each home', link),
  );
  return html`${sectionHead({ title: html`Vozi Zevir ${state}`, ...(!pageKept && { actions: publish }) })}
    ${isElsewhere && html`<p class="hint sd-line">${pageKept || 'Publish it to give the day a page from here.'}</p>`}
    ${
      isPublished
        ? html`${named}${zevirAgentUrl && (host || !isElsewhere) && linkRow(...agentLink, zevirAgentUrl)}${zevirPreviewUrl && linkRow('A look at the page', 'Keeps no answers', zevirPreviewUrl)}`
        : html`<p class="hint sd-line">The page on which each of them rates the homes as you go.</p>`
    }`;
}

/** Another agent brings buyers who are no contacts here. */
function hostHtml({ agentName, agentEmail = '', agentPhone, brokerage }: Hosted): Html {
  const detail = [brokerage, agentEmail, agentPhone].filter(Boolean).join(' · ');
  return row({ title: `${agentName || agentEmail || 'Another agent'}, with buyers of their own`, detail });
}

/** The whole card, from the stops in hand. */
export function dayHtml(day: ShowingDay, people: readonly TeamPerson[] | undefined): Html {
  const stops = _sdStops;
  return html`<p class="sd-line sd-sum"><span id="sdSummary">${_sdCountLabel(stops)}</span></p>
    <ol id="sdRail" class="sd-rail" aria-label="The day">${_sdTimelineHtml(stops)}</ol>
    <div id="sdRows">${_sdRowsHtml(stops)}</div>
    <div class="card-foot">
      ${button({ label: 'Add a home', icon: 'plus', small: true, press: call('_sdStopAdd'), disabled: stops.length >= _SD_MAX_STOPS, more: { id: 'sdAdd' } })}
      <span class="grow"></span>
      ${button({ label: 'Save the stops', kind: 'line', small: true, press: call('_sdSaveStops', day.id, false), disabled: !isUnsaved(day.id), more: { id: 'sdSave' } })}
    </div>
    ${sectionHead({ title: 'Who is coming' })}${day.hosted ? hostHtml(day.hosted) : _sdPeopleHtml(day.id, people)}
    <div id="sdPubWrap">${_sdPublishHtml(day.id, day, people)}</div>
    <div class="sd-says"><p id="sdPubMsg" role="status"></p></div>
    ${!day.hosted && html`<p id="sdZoneLine" class="sd-line"></p>`}`;
}
