/** One day of showings at a glance: its people, its route with the stops on a map, and who has confirmed. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, chip, empty, icon, pill, row, tryAgain, waitingRows } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { comingDays, confirmStop, daySummary, type DayStopRow, type DaySummary } from '../../shared/day-flow.ts';
import { publishDay, type ConfirmState } from '../../shared/showing-day.ts';
import { changeFlow, sheet, showSheet } from './state.ts';
import { shortDay } from './steps.ts';

/** The drawn maps by their stops, so that a redraw moves a map and draws none anew. */
export const _rcxMapKeep: Map<string, HTMLElement> = new Map();

export async function _sdfDay(id: string): Promise<void> {
  changeFlow();
  sheet.day = { id, others: [] };
  await showSheet();
  await Promise.all([readDay(id), readOthers(id)]);
}
export const _sdfOpenDay: typeof _sdfDay = _sdfDay;

async function readDay(id: string): Promise<void> {
  const summary = await ask(daySummary, { id });
  if (sheet.day?.id !== id) return;
  sheet.day.summary = summary;
  sheet.paint();
}

async function readOthers(id: string): Promise<void> {
  const answer = await ask(comingDays, {});
  if (!answer.ok || sheet.day?.id !== id) return;
  sheet.day.others = answer.days.filter((one) => one.id !== id);
  sheet.paint();
}

/** The day that is up follows what is written. */
export function refreshDay(): void {
  if (sheet.day) void readDay(sheet.day.id);
}
export function _sdfDayAgain(): void {
  if (!sheet.day) return;
  delete sheet.day.summary;
  sheet.paint();
  refreshDay();
}

const cycle: readonly (ConfirmState | '')[] = ['', 'to-ask', 'confirmed', 'declined'];

export async function _sdfConf(stopId: string, current: string): Promise<void> {
  const id = sheet.day?.id;
  if (!id) return;
  const at = cycle.indexOf((current || 'to-ask') as ConfirmState);
  const status = at < 0 ? 'confirmed' : cycle[(at + 1) % cycle.length]!;
  const answer = await ask(confirmStop, { id, stopId, status });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Not changed', msg: answer.error });
  await readDay(id);
}

export function _sdfOpenRecord(id: string): void {
  void on._openEntityPage('showing_day', id);
}

export async function _sdfPublish(pressed: HTMLElement): Promise<void> {
  const id = sheet.day?.id;
  if (!id) return;
  pressed.toggleAttribute('disabled', true);
  const answer = await ask(publishDay, { recordId: id });
  pressed.removeAttribute('disabled');
  if (answer.ok)
    on.showToast({
      kind: 'success',
      title: 'The Vozi Zevir is live',
      msg: `A private link for each of ${counted(answer.people, 'person', 'people')}.`,
    });
  else on.showToast({ kind: 'error', title: 'The Vozi Zevir was not published', msg: answer.error });
  await readDay(id);
}

const phases = { before: 'Showing day · coming up', during: 'Showing day · today', after: 'Showing day · done' } as const;
const states: { readonly [State in ConfirmState]: readonly [label: string, tone: 'amber' | 'green' | 'red'] } = {
  'to-ask': ['Waiting', 'amber'],
  confirmed: ['Confirmed', 'green'],
  declined: ['Declined', 'red'],
};
const isStop = (one: DaySummary['route'][number]): one is DayStopRow => one.kind === 'stop';

function head(id: string, given: DaySummary | undefined): Html {
  const stops = given?.route.filter(isStop).length ?? 0;
  const hasBreak = given?.route.some(({ kind }) => kind === 'break');
  const people = given?.people.map(({ name }) => name).join(' & ');
  const facts = given ? [people, `${counted(stops, 'home')}${hasBreak ? ' + breaks' : ''}`, shortDay(given.date), given.range] : [];
  const preview =
    given?.zevir.live &&
    given.zevir.preview &&
    html`<a class="btn small" href="${given.zevir.preview}" target="_blank" rel="noopener noreferrer">Vozi Zevir page</a>`;
  return html`<div class="rc-band sdf-band" id="sdfDayHead">
    <div class="grow rc-bt">
      <span class="sdf-kicker">${given ? phases[given.phase] : 'Showing Day'}</span>
      <h1><span class="cut">${given ? given.name || 'Showing day' : 'Loading the day…'}</span></h1>
      <p class="cut">${facts.filter(Boolean).join(' · ')}</p>
      <div class="sdf-acts">${preview}${button({ label: 'Edit day', small: true, press: call('_sdfOpenRecord', id) })}${button({ label: '+ New day', small: true, press: call('_sdfOpen', {}) })}${button({ label: 'Close', small: true, press: call('_sdfClose') })}</div>
    </div>
  </div>`;
}

function stopRow(stop: DayStopRow): Html {
  const { id, n, addr, town, price, isGone, facts, time, agent, isOwn, note, confirm, listingId, listingType } = stop;
  const [label, tone] = confirm ? states[confirm] : (['Not asked', 'text'] as const);
  const name = `${label}: ${agent || 'the listing agent'} for ${addr}. Press for the next state.`;
  const state = html`<button class="sdf-conf" type="button" aria-label="${name}" title="${agent || 'The listing agent'}" onclick="${call('_sdfConf', id, confirm)}">${pill(label, tone)}</button>`;
  return html`${row({
    mark: html`<span class="sdf-n num">${n}</span>`,
    title: html`<span class="cut">${addr}</span>${isGone && pill(price, 'red')}`,
    detail: [town, !isGone && price, facts].filter(Boolean).join(' · '),
    figure: time,
    actions: isOwn && !confirm ? pill('Yours', 'muted') : state,
    ...(listingId && { press: call('_openEntityPage', listingType, listingId) }),
  })}${note && html`<p class="sdf-private">${icon('lock', 'xs')} ${note}</p>`}`;
}

function side({ people, zevir, zone }: DaySummary): Html {
  const links = people.map(({ id, name, link }) =>
    row({
      title: name,
      detail: link ? 'Has a private link' : 'No link yet',
      press: call('_openEntityPage', 'contact', id),
      ...(link && {
        actions: button({
          label: 'Copy link',
          small: true,
          press: call('_sdfCopyLink', link),
          more: { 'aria-label': `Copy the link of ${name}` },
        }),
      }),
    }),
  );
  const isBehind = zevir.live && zevir.behind;
  const state = isBehind
    ? pill('Changed since', 'amber')
    : zevir.live
      ? pill('Live', 'green')
      : zevir.closed
        ? pill('Closed', 'muted')
        : '';
  const publish =
    (!zevir.live || isBehind) && button({ label: isBehind ? 'Update' : 'Publish', small: true, press: call('_sdfPublish', element) });
  return html`${card({ title: 'People', count: people.length, body: people.length ? links : empty({ text: 'Nobody is on this day yet. Add them under Edit day.' }) })}
    ${card({ title: html`Vozi Zevir ${state}`, ...(publish && { actions: publish }), body: html`<p class="hint">${zevir.live ? 'Each of them rates the homes through their own link.' : 'The page on which they rate each home.'}</p>` })}
    ${card({
      title: 'Rudi Zadu',
      body: zone
        ? row({
            title: zone.name || 'Their zone',
            detail: zone.live ? 'Live' : 'Not published yet',
            press: call('_openEntityPage', 'buyer_zone', zone.id),
          })
        : empty({ text: 'They have none yet.' }),
    })}`;
}

function boxes({ route, drive }: DaySummary): Html {
  const stops = route.filter(isStop);
  const asked = stops.filter(({ confirm }) => confirm);
  const confirmed = asked.filter(({ confirm }) => confirm === 'confirmed').length;
  const figures: [string, string][] = [
    ['Homes', String(stops.length)],
    ['On the road', `${drive} min`],
    ['Confirmed', asked.length ? `${confirmed} of ${asked.length}` : 'None asked'],
  ];
  return html`<dl class="sdf-boxes">${figures.map(([name, shown]) => html`<div><dt>${name}</dt><dd class="num">${shown}</dd></div>`)}</dl>`;
}

export function dayHtml(): Html {
  const { id = '', summary, others = [] } = sheet.day ?? {};
  const shown = summary?.ok ? summary : undefined;
  const chips =
    others.length > 0 &&
    html`<nav class="sdf-others" aria-label="Other days"><span class="hint">Other days</span>${others.map((one) => chip({ label: one.label, press: call('_sdfDay', one.id) }))}</nav>`;
  const body = !summary
    ? waitingRows({ title: 'Loading…', rows: 6 })
    : !shown
      ? empty({ text: (!summary.ok && summary.error) || 'Could not open the day.', action: tryAgain(call('_sdfDayAgain')), alert: true })
      : html`${boxes(shown)}<div class="sdf-columns">
          ${card({
            title: 'Route',
            count: shown.route.filter(isStop).length,
            body: shown.route.length
              ? shown.route.map((one) =>
                  isStop(one)
                    ? stopRow(one)
                    : row({
                        mark: html`<span class="sdf-n">${icon('clock', 's')}</span>`,
                        title: one.label,
                        detail: `${one.mins} min`,
                        figure: one.time,
                      }),
                )
              : empty({ text: 'No home is on this day yet. Add them under Edit day.' }),
          })}
          <div>${side(shown)}</div>
        </div>`;
  return html`${head(id, shown)}${chips}${body}`;
}

/** Puts the map of the stops into the band, where Apple's maps are on. */
export function decorate(root: ParentNode): void {
  const band = root.querySelector<HTMLElement>('#sdfDayHead');
  const summary = sheet.day?.summary;
  const stops = summary?.ok ? summary.route.filter(isStop).map(({ addr, town }) => [addr, town].filter(Boolean).join(', ')) : [];
  const places = stops.filter(Boolean);
  if (!band || !places.length || !on._mkOn()) return;
  const key = places.join(' | ');
  const kept = _rcxMapKeep.get(key);
  band.classList.add('has-map');
  if (kept) return band.append(kept);
  const id = `mk_sdf_${Math.random().toString(36).slice(2, 9).padEnd(7, '0')}`;
  const holder = document.createElement('div');
  holder.className = 'sdf-map';
  holder.innerHTML = html`<div id="${id}" class="sdf-map-area"></div>${on._appleMapsLinks(places[0]!)}`.text;
  _rcxMapKeep.set(key, holder);
  band.append(holder);
  const look = { padLeft: 0.44, noZoom: true };
  setTimeout(() => void (places.length > 1 ? on._mkPlaceMany(id, places, look) : on._mkPlace(id, places[0]!, look)));
}
