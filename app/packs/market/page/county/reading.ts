// What a county said: the read as it goes on, the homes that changed hands, and the owners of those on file.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, row, sectionHead, toggle } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import * as routes from '../../shared/county.ts';
import type { OwnersState, PullState, ReadReport, ShownSource, SoldRow } from '../../shared/county.ts';
import { state } from './state.ts';

const everyMs = 2000;
const mostLines = 12;
let _reCtyTimer: ReturnType<typeof setInterval> | undefined;

const isOpen = (): boolean => document.getElementById('reCtyModal') !== null;
const goButton = (): HTMLButtonElement | null => document.getElementById('reCtyGo') as HTMLButtonElement | null;
export function goSays(label: string, isBusy: boolean): void {
  const go = goButton();
  if (go) Object.assign(go, { textContent: label, disabled: isBusy });
}

function paintLog(lines: readonly string[]): void {
  drawInto('reCtyLog', html`${lines.slice(-mostLines).map((line) => html`<div>${line}</div>`)}`);
  const log = document.getElementById('reCtyLog');
  if (log) Object.assign(log, { hidden: !lines.length, scrollTop: log.scrollHeight });
}

/** Gives the buttons of the watch that runs back. */
let rest: (() => void) | undefined;

/** Asks at once and then again and again, until `step` says that it is over; a new watch replaces the one before. */
function watch(leave: () => void, step: () => Promise<boolean>): void {
  clearInterval(_reCtyTimer);
  rest?.();
  rest = leave;
  let isAsking = false;
  const own = setInterval(() => void ask_(), everyMs);
  async function ask_(): Promise<void> {
    if (isAsking) return;
    isAsking = true;
    const goesOn = isOpen() && (await step());
    isAsking = false;
    if (goesOn) return;
    clearInterval(own);
    if (own !== _reCtyTimer) return;
    rest?.();
    // The next watch may be of the same button, and takes it before this one would give it back.
    rest = undefined;
  }
  _reCtyTimer = own;
  void ask_();
}

export function _reCtyWatch(): void {
  const leave = (): void => goSays('Read the county', false);
  watch(leave, async () => {
    const answer = await ask(routes.pullStatus, {});
    if (!answer.ok) return false;
    paintLog(answer.log);
    if (answer.running) return true;
    paintReport(answer);
    paintSources(answer.sources);
    void _reCtyLine();
    return false;
  });
  goSays('Reading…', true);
}

function soldRow({ propertyId, address, city, owner, was, deed, price, known, away, contact }: SoldRow): Html {
  const facts = [was && `was ${was}`, away && 'post goes elsewhere', !known && 'new on file', price && fullMoney(price)];
  // Some owners are withheld, as those of judges are.
  const add = contact
    ? html`<span class="muted">✓ On file</span>`
    : owner && button({ label: '+ Contact', small: true, press: call('_reCtyMakeRecord', propertyId, element) });
  return row({
    title: `${address}${city && `, ${city}`}${owner && ` — ${owner}`}`,
    detail: facts.filter(Boolean).join(' · '),
    figure: nearDay(deed),
    actions: html`${add}${button({ label: 'Open', small: true, press: call('_reCtyOpenHome', propertyId, element) })}`,
  });
}

function reportHtml({ county, days, homes, changedOwner, absentee, rows, more }: ReadReport): Html {
  if (!homes) return empty({ text: `No home in your patch changed hands in the last ${days} days, says ${county}.` });
  return html`${sectionHead({ title: `Changed hands in ${days} days`, count: homes })}
    <p class="hint">${changedOwner} of them yours already, ${absentee} whose mail goes elsewhere.${more && ' The county has more than were read: choose fewer days, or fewer zips.'}</p>
    ${rows.map(soldRow)}`;
}
function paintReport({ report, failed }: Pick<PullState, 'report' | 'failed'>): void {
  drawInto('reCtyReport', failed ? html`<p class="says late" role="alert">${failed}</p>` : report ? reportHtml(report) : html``);
}

function sourceRow({ id, name, zips = [], cities = [], auto, lastRunAt, last, failed, can }: ShownSource): Html {
  const patch = [...cities, ...zips];
  const where = patch.length > 4 ? `${patch.slice(0, 4).join(', ')} +${patch.length - 4}` : patch.join(', ');
  const read = lastRunAt ? `read ${nearDay(lastRunAt)}${last ? `, ${counted(last.homes, 'home')}` : ''}` : 'not read yet';
  return html`${row({
    title: name,
    detail: html`${where || 'the whole county'} · ${read}${failed && html` · <span class="late">the last try failed: ${failed}</span>`}`,
    actions: html`${can.sold && button({ label: 'Read now', small: true, press: call('_reCtySourceRun', id, element) })}
      ${can.owner && button({ label: 'Look up owners', small: true, press: call('_reCtyOwnersFill', id, element) })}
      ${button({ label: 'Remove', small: true, kind: 'danger', press: call('_reCtySourceRemove', id, name) })}`,
  })}${can.sold && toggle({ label: 'Read it every day', checked: auto === true, change: call('_reCtySourceAuto', id, element) })}`;
}
export function paintSources(sources: readonly ShownSource[]): void {
  state.sources = sources;
  drawInto(
    'reCtySources',
    sources.length ? html`${sectionHead({ title: 'Counties you watch', count: sources.length })}${sources.map(sourceRow)}` : html``,
  );
}

/** Changes a saved county. */
export async function _reCtySourceSet(id: string, patch: { auto?: boolean; remove?: boolean }): Promise<void> {
  const answer = await ask(routes.updateSource, { id, ...patch });
  if (answer.ok) paintSources(answer.sources);
  else on.showToast({ kind: 'error', title: 'Counties you watch', msg: answer.error });
  await _reCtyLine();
}
export const _reCtySourceAuto = (id: string, box: HTMLInputElement): Promise<void> => _reCtySourceSet(id, { auto: box.checked });
export async function _reCtySourceRemove(id: string, name: string): Promise<void> {
  const lines = ['What it said of your homes stays on them.'];
  if (await on.showConfirm(`Stop watching ${name}?`, lines, 'Remove')) await _reCtySourceSet(id, { remove: true });
}

export async function _reCtySourceRun(id: string, pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  const answer = await ask(routes.runSource, { id });
  if (answer.ok) {
    drawInto('reCtyReport', html``);
    return _reCtyWatch();
  }
  pressed.disabled = false;
  on.showToast({ kind: 'error', title: 'Read the county', msg: answer.error || 'could not start' });
}

export async function _reCtyOwnersFill(id: string, pressed: HTMLButtonElement): Promise<void> {
  Object.assign(pressed, { disabled: true, textContent: 'Looking…' });
  const answer = await ask(routes.fillOwners, { id });
  if (answer.ok) return _reCtyOwnersWatch(pressed);
  Object.assign(pressed, { disabled: false, textContent: 'Look up owners' });
  on.showToast({ kind: 'error', title: 'Look up owners', msg: answer.error });
}

function ownersHtml({ report, error }: Pick<OwnersState, 'report'> & { error: string }): Html {
  if (error) return html`<p class="says late" role="alert">${error}</p>`;
  if (!report) return html``;
  const { found, looked, away, missed } = report;
  return html`<p><b>${found} of ${counted(looked, 'home')}</b> now carry their owner — ${away} have their post sent elsewhere, ${missed} could not be placed on the county’s map</p>
    <p class="hint">A home is found by standing on it: the address becomes a point, and the county says which parcel that point is in. Where two parcels are equally close — houses either side of a street — neither is taken, because a wrong owner on a record is worse than a blank one.</p>`;
}

export function _reCtyOwnersWatch(pressed?: HTMLButtonElement): void {
  const leave = (): void => {
    if (pressed) Object.assign(pressed, { disabled: false, textContent: 'Look up owners' });
  };
  watch(leave, async () => {
    const answer = await ask(routes.ownersStatus, {});
    if (answer.ok) paintLog(answer.log);
    if (answer.ok && answer.running) return true;
    if (answer.ok) drawInto('reCtyReport', ownersHtml(answer));
    return false;
  });
}

/** Makes a home's owner a contact. */
export async function _reCtyMakeRecord(propertyId: string, pressed: HTMLButtonElement): Promise<void> {
  const done = atWork(pressed, '…');
  const answer = await ask(routes.recordOwner, { propertyId });
  if (!answer.ok) {
    done();
    on.showToast({ kind: 'error', title: 'Owner on file', msg: answer.error });
    return;
  }
  const { made, name } = answer;
  Object.assign(pressed, { textContent: made ? '✓ Added' : '✓ On file' });
  pressed.classList.add('ok');
  const title = made ? `Added ${name}` : `${name} was already on file`;
  on.showToast({ kind: 'success', title, msg: 'Linked to the home. The county’s spelling of the name is in the notes.' });
}

export async function _reCtyOpenHome(propertyId: string, pressed: HTMLButtonElement): Promise<void> {
  on._dialogClose(pressed);
  await on._openEntityPage('property', propertyId);
}

const time = localFormat('en-US', { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });

/** The line on the page of zones that says which county is read, and what came of it. */
export async function _reCtyLine(): Promise<void> {
  if (!document.getElementById('reCtyLine')) return;
  const answer = await ask(routes.pullStatus, {});
  const open = (label: string): Html => html`<button type="button" class="link" onclick="${call('_reCtyOpen')}">${label}</button>`;
  if (!answer.ok) return drawInto('reCtyLine', html``);
  const { running, county, sources } = answer;
  if (running) return drawInto('reCtyLine', html`Reading ${county} now… ${open('watch')}`);
  const [first] = sources;
  if (!first) {
    return drawInto(
      'reCtyLine',
      html`Homes change hands near yours every week, and the county says who bought them: ${open('watch a county')}.`,
    );
  }
  const { name, lastRunAt, last } = first;
  const counts =
    last &&
    ` — ${counted(last.homes ?? 0, 'home')} changed hands, ${last.changedOwner ?? 0} of them yours already, ${last.absentee ?? 0} whose mail goes elsewhere`;
  drawInto(
    'reCtyLine',
    html`<b>${name || 'A county'}</b> ${lastRunAt ? `read ${time.format(new Date(lastRunAt))}` : 'not read yet'}${counts} · ${open('open')}`,
  );
}
