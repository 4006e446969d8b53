import { html, type Html } from '#core/page/html.ts';
import { openDialog } from '#core/page/kit.ts';
import { USAGE_METRICS, type Metric, type StoredReport } from '#team/usage/shared/usage-report.ts';
import { ownerInstall } from '../../shared/owner-routes.ts';
import { _ownerDelta, _ownerShort } from './figures.ts';
import { ownerAsk } from './owner-ask.ts';

type Details = StoredReport & { changes?: Partial<Record<Metric, { delta: number | null; pct: number | null }>> };
export let _OI_STATE: Details | null = null;

const dayMs = 86_400_000;
type Kind = 'date' | 'mono' | undefined;
type Pair = [label: string, value: unknown, kind?: Kind, flag?: 'skipEmpty'];
const isEmpty = (value: unknown): boolean => value === undefined || value === null || value === '';

function dateWords(time: number): Html {
  const words = new Date(time).toLocaleString([], { year: 'numeric', month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });
  const days = Math.round((Date.now() - time) / dayMs);
  return html`${words} <span class="muted">(${days === 0 ? 'today' : days > 0 ? `${days}d ago` : `${-days}d from now`})</span>`;
}

export function _oiVal(value: unknown, kind?: Kind): Html {
  if (isEmpty(value)) return html`<span class="muted">—</span>`;
  if (value === true) return html`<span class="ok">yes</span>`;
  if (value === false) return html`<span class="muted">no</span>`;
  const time = kind === 'date' ? Date.parse(String(value)) : Number.NaN;
  if (!Number.isNaN(time)) return dateWords(time);
  if (Array.isArray(value)) return html`${value.join(', ')}`;
  if (typeof value === 'object') return html`<span class="num">${JSON.stringify(value)}</span>`;
  return kind === 'mono' ? html`<span class="num">${value}</span>` : html`${value}`;
}

export function _oiRows(pairs: readonly Pair[]): Html {
  const shown = pairs.filter(([, value, , flag]) => !(flag === 'skipEmpty' && isEmpty(value)));
  return html`${shown.map(([label, value, kind]) => html`<div class="own-fact"><span class="muted">${label}</span><span>${_oiVal(value, kind)}</span></div>`)}`;
}

export function _oiSection(title: string, body: Html | '', isAccent: boolean = false): Html | '' {
  return body && body.text.trim() ? html`<section><h3 class="${isAccent ? 'own-accent' : ''}">${title}</h3>${body}</section>` : '';
}

/** When a counter last moved: an app that is open and untouched still sends heartbeats. */
export function _oiLastUsed(lastUsedAt?: string, idleDays: number = 0): string {
  if (!lastUsedAt) return 'not reported yet — arrives on this install’s next heartbeat';
  const time = Date.parse(lastUsedAt);
  if (Number.isNaN(time)) return lastUsedAt;
  const idle = idleDays >= 1 ? `  — open but untouched for ${idleDays} ${idleDays === 1 ? 'day' : 'days'}` : '';
  return new Date(time).toLocaleString() + idle;
}

const zoneNames: { readonly [kind: string]: string } = {
  buyer_zone: 'Rudi Zadus',
  company: 'Account zones',
  event: 'Event pages',
  booking: 'Booking page',
  contact: 'Contact zones',
  seller_zone: 'Seller zones',
  work_zone: 'Work zones',
};

function packSections(details: Details): Html {
  const { zonesByKind, zoneActivity, zonesLive, listings, appVersion } = details;
  if (!zonesByKind && !zoneActivity && zonesLive === undefined && listings === undefined)
    return html`${_oiSection('Rooms, zones and events', html`<p>This install has not reported the breakdown yet — it is on ${appVersion || 'an older build'}, and the detail arrives on its first heartbeat after it updates.</p>`)}`;
  const kinds = Object.keys(zonesByKind ?? {})
    .toSorted()
    .map((kind): Pair => {
      const { live = 0, down = 0 } = zonesByKind?.[kind] ?? {};
      return [zoneNames[kind] ?? kind, `${live} live${down ? ` · ${down} taken down` : ''}`];
    });
  const zones: Pair[] = [
    ...kinds,
    ['All zones live', zonesLive],
    ['Taken down', details.zonesDown],
    ['Last published', details.zoneLastPublishedAt, 'date'],
    ['Last activity', details.zoneLastActivityAt, 'date'],
  ];
  const inside: Pair[] = [
    ['Views', zoneActivity?.['views']],
    ['Questions asked', zoneActivity?.['questions']],
    ['Still unanswered', zoneActivity?.['unanswered']],
    ['Answers given', zoneActivity?.['answers']],
    ['Requests to see', zoneActivity?.['requests']],
    ['Favourites', zoneActivity?.['favourites']],
    ['Comments', zoneActivity?.['comments']],
  ];
  const records: Pair[] = [
    ['Listings', listings],
    ['Properties', details.properties],
    ['Showing days driven', details.showingDays],
    ['Showings booked on their listings', details.showingsBooked],
    ['Vozi Zevirs live', details.zevirChecksLive],
    ['Vozi Zevirs closed', details.zevirChecksClosed],
    ['Vozi Zevir answers back', details.zevirAnswers],
    ['Events', details.events],
    ['Events still ahead', details.eventsAhead],
  ];
  return html`${_oiSection('Rooms, zones and events', _oiRows(zones), true)}
  ${zoneActivity && _oiSection('What happened inside them', _oiRows(inside))}${_oiSection('Records in the pack', _oiRows(records))}`;
}

export function _oiRender(details: Details): Html {
  const person: Pair[] = [
    ['Name', details.name],
    ['Email', details.email],
    ['Company', details.company],
    ['Phone', details.phone, undefined, 'skipEmpty'],
    ['Install', details.installId, 'mono'],
    ['Version', details.appVersion, 'mono'],
    ['Came through', details.referredBy, 'mono', 'skipEmpty'],
    ['Registered', details.registeredAt, 'date'],
    ['Last seen', details.lastActive, 'date'],
    ['Last used', _oiLastUsed(details.lastUsedAt, details.idleDays)],
  ];
  const metrics = Object.entries(USAGE_METRICS) as [Metric, string][];
  const counters = metrics.map(([metric, label]) => {
    const { delta = null, pct = null } = details.changes?.[metric] ?? {};
    return html`<div class="own-fact"><span class="muted">${label}</span><span>${_oiVal(details.partial ? undefined : details[metric])} <small>${_ownerDelta(delta, pct)}</small></span></div>`;
  });
  const trouble = (details.bootErrors ?? []).map(({ step, error }): Pair => [step || '?', error]);
  return html`${_oiSection('Who it is', _oiRows(person))}${_oiSection('Start-up steps that failed', trouble.length ? _oiRows(trouble) : '')}
  ${packSections(details)}${_oiSection('Counters, and their change in a week', html`${counters}`)}`;
}

export async function _ownerInstallOpen(installId: string): Promise<void> {
  if (!installId) return;
  _ownerInstallClose();
  const waiting = html`<p role="status">Loading every detail for ${_ownerShort(installId)}…</p>`;
  const drawer = openDialog({ id: 'oiOverlay', title: 'Install', look: 'drawer', width: 780, body: waiting });
  drawer.classList.add('own-install');
  drawer.addEventListener('click', ({ target }) => target === drawer && drawer.close());
  const answer = await ownerAsk(ownerInstall, { installId });
  const body = drawer.isConnected && drawer.querySelector('.dialog-body');
  if (!body) return;
  if (answer.ok) _OI_STATE = answer;
  body.innerHTML = (
    answer.ok
      ? _oiRender(answer)
      : html`<p class="late" role="alert">Could not load this install — ${answer.error || 'no reason given'}</p>`
  ).text;
}

export function _ownerInstallClose(): void {
  document.querySelector<HTMLDialogElement>('#oiOverlay')?.close();
}
