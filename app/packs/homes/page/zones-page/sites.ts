/** Listings that are pulled from websites, once or every day, and homes that are on file twice. */
import { ask } from '#core/page/ask.ts';
import { call, checked, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, openDialog, row, sectionHead, select, toggle } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import {
  type Doubles,
  findDoubles,
  type ListingSource,
  mergeDoubles,
  pullSite,
  runSource,
  sitePullStatus,
  type SitePullStatus,
  updateSource,
} from '#packs/feeds/shared/sites.ts';
import { byId } from '../zone-edit/find.ts';

const everyMs = 1500;
const [pullLabel, busyLabel] = ['Pull', 'Reading…'];
const tell = (kind: 'success' | 'warning' | 'error', title: string, msg?: string): void => void on.showToast({ kind, title, msg });

const hostOf = (address: string): string => URL.parse(address)?.host.replace(/^www\./, '') ?? address;
const link = (label: string): Html => html`<button type="button" class="link" onclick="${call('_reSitePullOpen')}">${label}</button>`;

function lineOf({ running, url, siteUrl, pulledAt, sources, last }: SitePullStatus): Html {
  if (running) return html`Reading ${hostOf(url)} now… ${link('watch')}`;
  if (!pulledAt && !sources.length)
    return html`Listings can come from a website — yours or anyone’s: ${link('pull a site once')}, or every day by itself.`;
  const when =
    pulledAt && new Date(pulledAt).toLocaleString('en-US', { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });
  const { listings, created = 0, updated = 0, photosAdded = 0 } = last ?? {};
  const tally =
    listings !== undefined && ` — ${counted(listings, 'listing')}, ${created} new, ${updated} updated, ${photosAdded} photos added`;
  const daily = sources.filter(({ auto }) => auto).length;
  const latest = pulledAt ? html`Listings last pulled from <b>${hostOf(siteUrl)}</b> ${when}${tally}` : 'No listing has been pulled yet';
  return html`${latest}${sources.length > 0 && ` · ${counted(sources.length, 'site')}${phrase(', ', daily || '', ' pulled daily')}`} · ${link('pull again')}`;
}

export async function _reSiteLine(): Promise<void> {
  const answer = await ask(sitePullStatus, {});
  const place = byId('reSiteLine');
  if (place) place.innerHTML = answer.ok ? lineOf(answer).text : '';
}

export function _reSiteAgentLabel({ agent = 'me', agentLabel = '' }: Partial<ListingSource>): string {
  const fixed: Record<string, string> = { me: 'me', none: 'nobody', page: 'the agent each listing names' };
  if (Object.hasOwn(fixed, agent)) return fixed[agent] ?? '';
  if (agent.startsWith('name:')) return agent.slice('name:'.length);
  return agent.startsWith('contact:') ? agentLabel || 'one contact' : agentLabel || agent;
}

const agents = [
  { value: 'me', label: 'Mine' },
  { value: 'page', label: 'The agent each listing names' },
  { value: 'name', label: 'A person’s name' },
  { value: 'none', label: 'Nobody’s' },
];

export function _reSitePullOpen(): void {
  const body = html`${field({ label: 'Address', type: 'url', more: { id: 'reSiteUrl', placeholder: 'The site, or its page that lists the homes' } })}
    ${select({ label: 'Whose listings', value: 'me', choices: agents, change: call('_reSiteAgentPicked', value), more: { id: 'reSiteAgent' } })}
    <div id="reSiteNameRow" hidden>${field({ label: 'Their name', more: { id: 'reSiteAgentName' } })}</div>
    ${toggle({ label: 'Pull it again every day', more: { id: 'reSiteAuto' } })}
    <pre id="reSiteLog" class="re-log" aria-live="polite" hidden></pre><div id="reSiteReport" role="status"></div><div id="reSiteSources"></div>`;
  const actions = html`${button({ label: 'Close', press: call('_dialogClose', element) })}${button({ label: pullLabel, kind: 'primary', press: call('_reSitePullGo'), more: { id: 'reSiteGo' } })}`;
  openDialog({ id: 'reSiteModal', title: 'Pull listings from a website', width: 560, body, actions });
  void _reSitePullWatch(true);
}

export function _reSiteAgentPicked(agent: string): void {
  const line = byId('reSiteNameRow');
  if (line) line.hidden = agent !== 'name';
}

function setBusy(isBusy: boolean): void {
  const go = byId<HTMLButtonElement>('reSiteGo');
  if (go) Object.assign(go, { disabled: isBusy, textContent: isBusy ? busyLabel : pullLabel });
}

export async function _reSitePullGo(): Promise<void> {
  const typed = (id: string): string => byId<HTMLInputElement>(id)?.value.trim() ?? '';
  const [choice, agentLabel] = [typed('reSiteAgent') || 'me', typed('reSiteAgentName')];
  if (choice === 'name' && !agentLabel) return tell('warning', 'Pull listings', 'Type the person’s name, or pick another choice.');
  setBusy(true);
  byId('reSiteReport')?.replaceChildren();
  const agent = choice === 'name' ? `name:${agentLabel}` : choice;
  const answer = await ask(pullSite, {
    url: typed('reSiteUrl'),
    agent,
    agentLabel,
    auto: byId<HTMLInputElement>('reSiteAuto')?.checked ?? false,
  });
  if (answer.ok) return _reSitePullWatch();
  setBusy(false);
  tell('error', 'Pull my listings', answer.error || 'could not start');
}

let _reSiteTimer: ReturnType<typeof setInterval> | undefined;

/** Follows the pull that runs, for as long as its dialog is open. `first` only looks whether one does. */
export async function _reSitePullWatch(first: boolean = false): Promise<void> {
  clearInterval(_reSiteTimer);
  if (!first) setBusy(true);
  const turn = setInterval(() => void look(), everyMs);
  _reSiteTimer = turn;
  const look = async (): Promise<void> => {
    const answer = await ask(sitePullStatus, {});
    if (_reSiteTimer !== turn) return;
    if (!answer.ok || !byId('reSiteModal')) {
      setBusy(false);
      return clearInterval(turn);
    }
    paintLog(answer);
    setBusy(answer.running);
    if (answer.running) return;
    clearInterval(turn);
    if (!first) paintReport(answer);
    paintSources(answer.sources);
    void _reSiteLine();
    void _reDupesCheck();
  };
  await look();
}

function paintLog({ log, running }: SitePullStatus): void {
  const place = byId('reSiteLog');
  if (!place) return;
  place.hidden = !running && place.hidden;
  place.textContent = log.slice(-14).join('\n');
  place.scrollTop = place.scrollHeight;
}

function paintReport({ last, failed }: SitePullStatus): void {
  const place = byId('reSiteReport');
  if (!place) return;
  const { listings = 0, created = 0, updated = 0, photosAdded = 0 } = last ?? {};
  place.innerHTML = (
    failed
      ? html`<p class="late">${failed}</p>`
      : html`<p class="ok">${counted(listings, 'listing')} read: ${created} new, ${updated} updated, ${counted(photosAdded, 'photo')} added.</p>`
  ).text;
}

function paintSources(sources: readonly ListingSource[]): void {
  const place = byId('reSiteSources');
  if (!place) return;
  const one = (source: ListingSource): Html => {
    const { id, url, auto = false, lastRunAt, lastError } = source;
    const when = lastRunAt
      ? `last read ${new Date(lastRunAt).toLocaleDateString('en-US', { month: 'short', day: 'numeric' })}`
      : 'never read';
    return row({
      title: hostOf(url),
      detail: lastError ? html`<span class="cut late">${lastError}</span>` : `For ${_reSiteAgentLabel(source)} · ${when}`,
      actions: html`${checkbox({ label: 'Daily', checked: auto, change: call('_reSiteSourceAuto', id, checked) })}
        ${button({ label: 'Pull now', small: true, press: call('_reSiteSourceRun', id, element) })}
        ${button({ label: 'Forget', small: true, kind: 'quiet', press: call('_reSiteSourceSet', id, { remove: true }) })}`,
    });
  };
  place.innerHTML = sources.length
    ? html`${sectionHead({ title: 'Sites you pull from', count: sources.length })}${sources.map(one)}`.text
    : '';
}

export const _reSiteSourceAuto = (id: string, auto: boolean): Promise<void> => _reSiteSourceSet(id, { auto });

export async function _reSiteSourceSet(
  id: string,
  patch: { agent?: string; agentLabel?: string; auto?: boolean; remove?: boolean },
): Promise<void> {
  const answer = await ask(updateSource, { id, ...patch });
  if (!answer.ok) tell('error', 'Sites you pull from', answer.error);
  const status = await ask(sitePullStatus, {});
  if (status.ok) paintSources(status.sources);
  await _reSiteLine();
}

export async function _reSiteSourceRun(id: string, pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  const answer = await ask(runSource, { id });
  byId('reSiteReport')?.replaceChildren();
  if (answer.ok) return _reSitePullWatch();
  pressed.disabled = false;
  tell('error', 'Pull listings', answer.error);
}

export let _reDupes: ({ count: number } & Doubles) | null = null;

export async function _reDupesCheck(): Promise<void> {
  const answer = await ask(findDoubles, {});
  _reDupes = answer.ok ? answer : null;
  const shown = byId<HTMLButtonElement>('listingsDupeBtn');
  if (!shown) return;
  const count = _reDupes?.count ?? 0;
  shown.hidden = count === 0;
  shown.textContent = `⚠ ${counted(count, 'duplicate')} · Merge`;
}

export function _reDupesOpen(): void {
  if (!_reDupes?.count) return;
  const { listings, properties } = _reDupes;
  const body = html`<p>Each group becomes one record: the oldest stays, and what the others hold moves onto it.</p>
    ${listings.length > 0 && html`${sectionHead({ title: 'Listings of one home', count: listings.length })}${listings.map(({ property, rows }) => row({ title: property, detail: rows.map(({ name, price, mls }) => [price, mls || name].filter(Boolean).join(' ')).join(' · ') }))}`}
    ${properties.length > 0 && html`${sectionHead({ title: 'Properties at one address', count: properties.length })}${properties.map(({ rows }) => row({ title: rows[0]?.address ?? '', detail: rows.map(({ address, city }) => [address, city].filter(Boolean).join(', ')).join(' · ') }))}`}`;
  const actions = html`${button({ label: 'Cancel', press: call('_dialogClose', element) })}${button({ label: 'Merge', kind: 'primary', press: call('_reDupesApply', element) })}`;
  openDialog({ id: 'reDupeModal', title: 'On file twice', width: 560, body, actions });
}

export async function _reDupesApply(pressed: HTMLButtonElement): Promise<void> {
  Object.assign(pressed, { disabled: true, textContent: 'Merging…' });
  const answer = await ask(mergeDoubles, { apply: true });
  if (!answer.ok) {
    Object.assign(pressed, { disabled: false, textContent: 'Merge' });
    return tell('error', 'Merge duplicates', answer.error || 'could not merge');
  }
  const both = [counted(answer.listings, 'listing'), counted(answer.properties, 'property', 'properties')].join(', ');
  tell('success', `Merged ${counted(answer.count, 'duplicate')}`, `${both} — the older record kept, the rest moved onto it.`);
  byId<HTMLDialogElement>('reDupeModal')?.close();
  await _reDupesCheck();
}
