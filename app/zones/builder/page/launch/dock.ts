// The panel beside the builder that runs the launch: publish, the extras, and publish again where they need it.
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, icon, iconButton } from '#core/page/kit.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { changeZones } from '#zones/desk/shared/routes.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import { highlightsStatus, saveHighlights, shownLines } from '../../shared/highlights.ts';
import { launchExtras, plan, zoneStatus, type ExtrasDone, type LaunchStart } from '../../shared/launch.ts';
import { _roomState, byId, tell } from '../state.ts';

/** What the seller chose on the way. */
export interface Walk {
  q: string;
  results: { id: string; name: string; domain: string }[];
  data: LaunchStart | null;
  loading: boolean;
  err: string;
  people: Set<string>;
  docs: Set<string>;
  from: 'keep' | 'tpl' | 'ai';
  tplId: string;
  ask: boolean;
  hl: boolean;
  /** The builder held a draft, and goes on from it. */
  isRestored: boolean;
  busy: boolean;
}
interface Line {
  t: string;
  s: 'run' | 'ok' | 'bad';
  d: string;
}
interface Dock {
  c: Walk;
  data: LaunchStart;
  state: 'ready' | 'running' | 'done' | 'stopped';
  log: Line[];
  id: string;
  url: string;
}
let dock: Dock | undefined;
/** A step that has said in its own line why it stopped. */
class Stopped extends Error {}

/** What the page starts from, in words. */
export function startOf({ from, tplId, data }: Pick<Walk, 'from' | 'tplId' | 'data'>): string {
  const template = data?.templates.find(({ id }) => id === tplId);
  if (from === 'tpl') return template ? `your template “${template.name}”` : 'a template';
  if (from === 'ai') return 'a first draft written for each person’s role';
  return data?.zone ? 'the page as it stands' : 'the standard page';
}

function wishes({ people, ask: asks, docs, hl }: Walk): string {
  return [
    counted(people.size, 'person', 'people'),
    asks && (docs.size ? `a chat over ${counted(docs.size, 'document')}` : 'a chat'),
    hl && 'a banner',
  ]
    .filter(Boolean)
    .join(' · ');
}

function line({ t, s, d }: Line): Html {
  const mark = s === 'run' ? html`<span class="pulse"></span>` : icon(s === 'ok' ? 'done' : 'error', 's');
  return html`<li>${mark}<span><span class="${s === 'bad' ? 'late' : ''}">${t}</span>${d && html`<br /><span class="sm muted">${d}</span>`}</span></li>`;
}

function actions({ state, id, url }: Dock): Html {
  if (state === 'running') return html`<span class="muted" role="status">Launching…</span>`;
  if (state !== 'done') return button({ label: 'Publish and finish', kind: 'primary', press: call('_zvZLRun') });
  return html`${button({ label: 'Copy link', press: call('_roomCopyLink', url) })}${button({ label: 'Invite them', kind: 'primary', press: call('_roomInvitesOffer', id) })}`;
}

function draw(): void {
  if (!dock) return void byId('zvZLDock')?.remove();
  let place = byId<HTMLElement>('zvZLDock');
  if (!place) {
    place = Object.assign(document.createElement('aside'), { id: 'zvZLDock', ariaLabel: 'Launch', tabIndex: -1 });
    place.innerHTML = '<div></div><p class="unseen" role="status"></p>';
    byId('panel-roombuilder')?.append(place);
  }
  const [shown, said] = place.children as unknown as [Element, Element];
  const hadFocus = place.contains(document.activeElement);
  const { c, data, log, state } = dock;
  const ready = html`<p>It starts from ${c.isRestored && c.from === 'keep' ? 'your unsaved work' : startOf(c)}. Change what you like here first.</p><p class="sm muted">${wishes(c)}</p>`;
  shown.innerHTML =
    html`<header><b class="grow cut">Launch ${data.company.name}</b>${state !== 'running' && iconButton({ label: 'Close', icon: 'close', small: true, press: call('_zvZLClose') })}</header>
    ${log.length ? html`<ul>${log.map(line)}</ul>` : ready}<footer>${actions(dock)}</footer>`.text;
  const latest = log.at(-1);
  said.textContent = latest ? `${latest.t} ${latest.d}` : '';
  // While it runs there is nothing to press.
  if (hadFocus) (shown.querySelector<HTMLElement>('.btn.primary') ?? place).focus();
}

export function openDock(c: Walk, data: LaunchStart): void {
  dock = { c, data, state: 'ready', log: [], id: data.zone?.id ?? '', url: data.zone?.url ?? '' };
  draw();
}

export function _zvZLClose(): void {
  dock = undefined;
  draw();
}

/** What was launched is not in the builder any more, or has been taken down since: there is no link to copy and nobody to invite. */
export function leaveLaunched(): void {
  const { roomId, pf } = _roomState;
  if (dock?.state === 'done' && (dock.id !== roomId || !isLive(pf.room ?? {}))) _zvZLClose();
}

function begin(own: Dock, t: string): (s: 'ok' | 'bad', d?: string) => void {
  const entry: Line = { t, s: 'run', d: '' };
  own.log.push(entry);
  draw();
  return (s, d = '') => {
    Object.assign(entry, { s, d });
    draw();
  };
}

const isShown = (): boolean => shownPanel() === 'roombuilder';

/** The builder may have gone on to another zone meanwhile, and that one is not to be published. */
function holdsAccount({ data }: Dock): boolean {
  const { companyId, entityType, variant } = _roomState;
  return (
    byId('roomBuilderMount')?.querySelector('#rbLeft') != null && companyId === data.company.id && entityType === 'company' && !variant
  );
}

async function publish(own: Dock, isFirst: boolean): Promise<void> {
  const end = begin(own, isFirst ? 'Publish the page' : 'Publish again, with those on the page');
  const { id: companyId } = own.data.company;
  const before = await ask(zoneStatus, { companyId });
  let reason = '';
  if (holdsAccount(own)) await on._roomPublish(undefined, { quiet: true, failed: (why) => (reason = why) });
  // Whoever has gone on to other work still gets all that was asked for.
  else if (!isFirst) {
    const answer = await ask(changeZones, { op: 'update', ids: [own.id] });
    reason = (answer.ok ? answer.results.find(({ error }) => error)?.error : answer.error) ?? '';
  }
  const now = await ask(zoneStatus, { companyId });
  const last = before.ok && before.published ? before.publishedAt : '';
  if (!before.ok || !now.ok || !now.published || !now.publishedAt || now.publishedAt === last) {
    end('bad', `Not published. ${reason || 'If you went back to change something, press Publish and finish when ready.'}`);
    throw new Stopped();
  }
  Object.assign(own, { id: now.id, url: now.url });
  end('ok');
}

function told({ ask: chat, highlights }: ExtrasDone, hasBanner: boolean, isHeldBack: boolean): string {
  const ofChat =
    chat &&
    (chat.error ? `Ask the zone: ${chat.error}` : chat.on ? `Ask the zone on, ${counted(chat.resources, 'resource')}` : 'Ask the zone off');
  const how = isHeldBack ? 'kept off the page' : highlights?.wrote ? 'written' : 'shown';
  const ofBanner =
    highlights &&
    (highlights.error ? `Banner: ${highlights.error}` : hasBanner ? `${counted(highlights.count, 'banner line')} ${how}` : 'Banner off');
  return [ofChat, ofBanner].filter(Boolean).join(' · ');
}

/** Shows the lines that were just written before a customer reads them; without a yes they are kept, and stay off the page. */
async function mayShow(id: string): Promise<boolean> {
  const banner = await ask(highlightsStatus, { id });
  if (!banner.ok) return false;
  const lines = shownLines(banner).map(({ title, line: text }) => `${title}: ${text}`);
  if (await showConfirm('Put this banner on the page?', [lines.join('\n\n')], 'Put it on', 'Leave it off')) return true;
  await ask(saveHighlights, { id, items: banner.items, on: false });
  return false;
}

/** Gives whether the page must be published for them to show. */
async function extras(own: Dock): Promise<boolean> {
  const { ask: asks, hl: highlights, docs } = own.c;
  const end = begin(own, 'Ask the zone and the banner');
  const wanted = { ask: asks || own.data.zone?.askOn ? asks : undefined, docs: asks ? [...docs] : undefined };
  const answer = await ask(launchExtras, { id: own.id, highlights, ...wanted });
  if (!answer.ok) {
    end('bad', answer.error || 'Could not be set.');
    return false;
  }
  const { wrote, count = 0 } = answer.highlights ?? {};
  const isHeldBack = wrote === true && count > 0 && !(await mayShow(own.id));
  end(answer.ask?.error || answer.highlights?.error ? 'bad' : 'ok', told(answer, highlights, isHeldBack));
  return answer.needsPublish && !(isHeldBack && wanted.ask === undefined);
}

async function run(own: Dock): Promise<void> {
  const { c, data } = own;
  const steps = plan({
    ask: c.ask,
    highlights: c.hl,
    askOff: !c.ask && data.zone?.askOn === true,
    highlightsOff: !c.hl && data.zone?.highlightsOn === true,
    exists: own.id !== '',
  });
  let published = 0;
  let needsPublish = true;
  for (const step of steps) {
    if (step === 'extras') needsPublish = await extras(own);
    if (step !== 'publish' || (published > 0 && !needsPublish)) continue;
    await publish(own, !published);
    published += 1;
  }
}

export async function _zvZLRun(): Promise<void> {
  const own = dock;
  if (!own || own.state === 'running') return;
  own.log = [];
  if (!holdsAccount(own)) {
    own.state = 'stopped';
    const d = 'Open the zone again from the account, or start the walk again.';
    own.log.push({ t: 'The builder is not open on this account any more.', s: 'bad', d });
    return draw();
  }
  own.state = 'running';
  draw();
  try {
    await run(own);
    own.state = 'done';
    own.log.push({ t: 'The page is live.', s: 'ok', d: '' });
    on._zvZLAcctSeen(own.data.company.id);
    if (isShown() && holdsAccount(own)) await on._roomOpen(own.data.company.id, 'company');
  } catch (error) {
    if (own.state === 'running') own.state = 'stopped';
    if (!(error instanceof Stopped)) own.log.push({ t: (error as Error).message || 'Something went wrong.', s: 'bad', d: '' });
  }
  draw();
  const { t, d, s: ended } = own.log.at(-1)!;
  if (!isShown()) tell(ended === 'ok' ? 'success' : 'error', own.data.company.name, [t, d].filter(Boolean).join(': '));
}
