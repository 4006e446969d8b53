/** A buyer's page as its agent sees it: what they did there, their questions, the homes and how each was liked. */
import { comparableName } from '#book/records/shared/comparable.ts';
import { atWork } from '#core/page/at-work.ts';
import { ask } from '#core/page/ask.ts';
import { gliding } from '#core/page/gliding.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, card, empty, pill, row, textArea } from '#core/page/kit.ts';
import { followPages, shownPanel } from '#core/page/panels.ts';
import { briefStatus, refreshBrief } from '#day/briefs/shared/account-brief.ts';
import type { ViewState } from '#day/start/shared/view.ts';
import { type RecordHit, recordSearch } from '#book/search/shared/record-search.ts';
import { answerQuestion, pullZone } from '#zones/hub/shared/zone.ts';
import { createBuyerZone, zonesForContact } from '../../shared/buyer-zone.ts';
import { asked } from '../../shared/listing.ts';
import { type FeedRow, type ShowingRow, startZone, type StartZone, type ZoneHome, type ZoneTag } from '../../shared/start-routes.ts';
import { refreshCard, typedAnswers } from '../zone-card/card.ts';
import { processHtml } from '../zone-card/process.ts';
import { putAway } from '../zone-edit/editor.ts';
import { _zeAfter, _zeTabs, zoneTabs } from '../zone-edit/index.ts';
import { current, drawn, stage, waiting } from './pieces.ts';

interface ZoneView extends ViewState {
  view: 'zone';
  Z: StartZone;
  /** Empty for the overview. */
  tab: string;
  feedAll: boolean;
}
export interface Opening {
  said?: string;
  replace?: boolean;
  tab?: string;
  /** The `at` of a row of the feed that is to be shown. */
  flash?: string;
}

const known = (tab = ''): string => (zoneTabs.some(([key]) => key === tab) ? tab : '');
const firstRows = 12;
const [statusEveryMs, mostReads] = [2000, 90];
const mine = (): ZoneView | undefined => current<ZoneView>('zone');

/** The zone whose record itself is to be shown once, because its page could not be. */
let _zaRecordOnce = '';
export function takeOnce(id: string): boolean {
  const isIt = _zaRecordOnce === id;
  if (isIt) _zaRecordOnce = '';
  return isIt;
}

export async function openZone(id: string, { said = '', replace, tab, flash }: Opening = {}): Promise<void> {
  const at = stage();
  at.setBusy(true);
  const place = replace ? at.ST.cur : waiting(said);
  const answer = await ask(startZone, { id });
  if (at.ST.cur !== place) return;
  if (!answer.ok) {
    at.takeBack();
    _zaRecordOnce = id;
    return void (await on._openEntityPage('buyer_zone', id));
  }
  at.done({ view: 'zone', said, Z: answer, tab: known(tab), feedAll: false } as ZoneView);
  if (flash) flashZoneRow(flash);
  const view = mine();
  const pulled = view && (await pull(view.Z));
  if (pulled?.ok && pulled.fresh && mine() === view) await reload();
}

/** From another page: Back leads to the list or the record that the user came from. */
export async function _zvsZoneOpen(id: string, { flash, tab }: Opening & { fromList?: string } = {}): Promise<void> {
  const at = stage();
  const stop = on._navCur;
  const wasAway = shownPanel() !== 'summary' || !at.stage();
  if (wasAway) {
    if (!(await at.come())) return;
    const [last] = stop?.kind === 'panel' ? [stop.panel] : [];
    if (last && last !== 'summary') at.cameFrom({ view: 'extlist', panel: last } as ViewState);
    else if (stop?.kind === 'entity' && stop.type !== 'buyer_zone')
      at.cameFrom({ view: 'extrec', type: stop.type, id: stop.id } as ViewState);
  }
  const replace = mine()?.Z.id === id;
  await openZone(id, { replace, ...(flash && { flash }), ...(tab && { tab }) });
}

/** Their page at the moment of something that they did there. */
export const _zaZone = (id: string, at: string): Promise<void> => _zvsZoneOpen(id, { flash: at });

async function reload(keepsEditor = false): Promise<void> {
  const view = mine();
  if (!view) return;
  const answer = await ask(startZone, { id: view.Z.id });
  if (mine() !== view) return;
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Their page could not be read again', msg: answer.error });
  if (!keepsEditor || view.tab !== 'edit') return drawn(view, { Z: answer });
  view.Z = answer;
  const head = stage().stage()?.querySelector('.zvs-head');
  if (head) head.outerHTML = headOf(answer).text;
}

/** The name or the people were changed on the Edit tab: its head and the other tabs follow, and its editor stays as it is. */
export async function _zvsZoneChanged(zoneId: string): Promise<void> {
  if (mine()?.Z.id === zoneId) await reload(true);
}

let isAway = false;
/** Who comes back from a buyer's or a home's record may have changed it. */
followPages(() => {
  const wasAway = isAway;
  isAway = shownPanel() !== 'summary';
  if (wasAway && !isAway) void reload(true);
});

/** What was saved on the page itself, and stands there already, is there too when it is drawn again. */
export function _zvsZoneTake(zoneId: string, fields: Partial<StartZone>): void {
  const view = mine();
  if (view?.Z.id === zoneId) Object.assign(view.Z, fields);
}

/** Their page was published, or taken down. */
export async function _bzAfterPublish(zoneId: string): Promise<void> {
  await Promise.all([refreshCard(zoneId), mine()?.Z.id === zoneId && reload()]);
}

/** Brings what the buyers did on their page; nothing for one that is not published. */
async function pull({
  id,
  live,
  roomId,
  feed,
}: StartZone): Promise<{ ok: true; fresh: number } | { ok: false; error: string } | undefined> {
  if (!live || !roomId) return undefined;
  const answer = await ask(pullZone, { id: roomId });
  if (!answer.ok) return answer;
  const before = new Set(feed.map(({ at }) => at));
  const after = await ask(startZone, { id });
  return { ok: true, fresh: after.ok ? after.feed.filter(({ at }) => !before.has(at)).length : 0 };
}

export function _zvsZoneTab(tab: string): void {
  const view = mine();
  if (view) drawn(view, { tab: known(tab) });
}
export function _zvsZoneAll(): void {
  const view = mine();
  if (view) drawn(view, { feedAll: true });
}

export async function _zvsZoneCheck(pressed: HTMLButtonElement): Promise<void> {
  const view = mine();
  if (!view) return;
  const release = atWork(pressed, 'Checking…');
  const found = await pull(view.Z);
  release();
  if (!found) return void on.showToast({ kind: 'info', title: 'Not published yet', msg: 'Nothing to check until their page is live.' });
  if (!found.ok) return void on.showToast({ kind: 'error', title: 'Could not check their page', msg: found.error });
  on.showToast({ kind: 'success', title: found.fresh ? `${found.fresh} new on their page` : 'Nothing new on their page' });
  await reload();
}

export async function _zvsZoneBrief(pressed: HTMLButtonElement): Promise<void> {
  const view = mine();
  if (!view) return;
  const companyId = view.Z.id;
  const release = atWork(pressed, 'Reading…');
  const answer = await ask(refreshBrief, { companyId, entityType: 'buyer_zone', full: !view.Z.brief });
  let failed = answer.ok ? '' : answer.error;
  for (let read = 0; answer.ok && 'started' in answer && read < mostReads && mine() === view; read += 1) {
    await new Promise((next) => setTimeout(next, statusEveryMs));
    const status = await ask(briefStatus, { companyId });
    failed = status.ok ? (status.job?.error ?? '') : status.error;
    if (!status.ok || !status.job?.running) break;
  }
  release();
  if (failed) on.showToast({ kind: 'error', title: 'Could not write the summary', msg: failed });
  if (!answer.ok) return;
  await reload();
}

export async function _zvsZoneAnswer(at: string, pressed: HTMLButtonElement): Promise<void> {
  const view = mine();
  const box =
    pressed.closest('[data-qwrap]')?.querySelector('textarea') ??
    stage()
      .stage()
      ?.querySelector<HTMLTextAreaElement>(`textarea[data-q="${CSS.escape(at)}"]`);
  if (!view || !box) return;
  const text = box.value.trim();
  if (!text) return box.focus();
  const release = atWork(pressed, 'Sending…');
  const answer = await ask(answerQuestion, { id: view.Z.roomId, at, a: text });
  if (!answer.ok) {
    release();
    return void on.showToast({ kind: 'error', title: 'Not sent', msg: answer.error });
  }
  // What was typed on meanwhile waits for the next press.
  if (typedAnswers.get(at)?.trim() === text) typedAnswers.delete(at);
  const wasTold = (answer as { notified?: boolean }).notified === true;
  on.showToast({ kind: 'success', title: 'Answered', msg: wasTold ? 'They were told.' : 'It shows on their page.' });
  await reload();
}

export function flashZoneRow(at: string): void {
  const view = mine();
  if (!view) return;
  const place = view.Z.feed.findIndex((one) => one.at === at);
  if (place >= firstRows && !view.feedAll) drawn(view, { feedAll: true });
  setTimeout(() => {
    const found = stage()
      .stage()
      ?.querySelector(`[data-zf="${CSS.escape(at)}"]`);
    if (!found) return;
    found.scrollIntoView({ behavior: gliding(), block: 'center' });
    found.classList.add('zvs-picked');
    setTimeout(() => found.classList.remove('zvs-picked'), 2400);
  }, 60);
}

const tagWords: { readonly [Kind in ZoneTag['kind']]: string } = {
  asked: 'Asked to see it',
  want: 'Wants it',
  starred: 'Starred',
  toured: 'Seen',
  fit: 'Fits',
  hidden: 'Hidden',
};
const tagTones = { asked: 'amber', want: 'amber', starred: 'text', toured: 'green', fit: 'muted', hidden: 'muted' } as const;

/** One pill for each thing that was done, with all who did it. */
export function tagPills(tags: readonly ZoneTag[]): Html {
  const groups = [...Map.groupBy(tags, ({ kind }) => kind)].map(([kind, of]) => {
    const distinct = (values: (string | undefined)[]): string[] =>
      [...new Set(values.filter((one) => one !== undefined && one !== ''))] as string[];
    const levels = kind === 'toured' ? distinct(of.map(({ level }) => level)) : [];
    const names = kind === 'fit' ? [] : distinct(of.map(({ who }) => who));
    return pill([tagWords[kind], levels.join('/'), names.join(' & ')].filter(Boolean).join(' · '), tagTones[kind]);
  });
  return html`${groups}`;
}

const when = (at: string): string => {
  const time = new Date(at);
  return Number.isNaN(time.getTime())
    ? ''
    : time.toLocaleString(undefined, { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });
};

function feedRow({ at, who, text, question }: FeedRow): Html {
  const own = { 'data-zf': at, ...(question && { 'data-qwrap': '' }) };
  const said = question?.answer && html`<p class="card-note">Your answer: ${question.answer}</p>`;
  const reply =
    question &&
    (!said || typedAnswers.get(at)) &&
    html`<div class="zt-write">${textArea({
      label: `Your answer to ${who}`,
      bare: true,
      rows: 2,
      value: typedAnswers.get(at),
      input: call('_bzAnswerTyped', element),
      end: button({ label: 'Answer', small: true, kind: 'line', press: call('_zvsZoneAnswer', at, element as never) }),
      more: { 'data-q': at, 'data-at': at },
    })}</div>`;
  const words = html`<b>${who}</b> ${text}`;
  // A question is read whole before it is answered.
  const line = question
    ? html`<p class="card-note">${words}<br /><span class="sm muted">${when(at)}</span></p>`
    : row({ title: html`<span class="cut">${words}</span>`, detail: when(at) });
  return html`<div${attributes(own)}>${line}${said}${reply}</div>`;
}

function homeRow({ type, id, addr, town, price, status, thumb, tags }: ZoneHome): Html {
  return row({
    mark: stage().picture(thumb),
    title: html`<span class="cut">${addr}</span> ${tagPills(tags)}`,
    detail: [town, status].filter(Boolean).join(' · '),
    figure: price,
    press: call('_zvsRec', type, id),
  });
}

function saidRow({ who, addr, interest, rows, thoughts, home, homeType }: ShowingRow): Html {
  const words = [...rows.map(({ label, value }) => `${asked(label)} ${value}`), thoughts && `“${thoughts}”`].filter(Boolean).join(' · ');
  return row({
    title: [who, addr, interest].filter(Boolean).join(' · '),
    detail: words,
    ...(home && { press: call('_zvsRec', homeType, home) }),
  });
}

function overview({ Z, feedAll }: ZoneView): Html {
  const { id, feed, homes, feedback, brief, people, live, steps, stage: at } = Z;
  // What they did since must not hide a question that waits for its answer.
  const shown = feed.filter(({ question }, row) => feedAll || row < firstRows || question?.answer === '');
  const isColleagues = live && !Z.roomId;
  const check = isColleagues ? undefined : button({ label: 'Check now', small: true, press: call('_zvsZoneCheck', element as never) });
  const theirs = 'A colleague published their page, and hears what they do there.';
  const none = isColleagues ? theirs : live ? 'They did nothing there yet.' : 'Their page is not published yet.';
  const update = button({ label: 'Update', small: true, press: call('_zvsZoneBrief', element as never) });
  const rest = feed.length > shown.length && stage().go(button({ label: `All ${feed.length}`, small: true, press: call('_zvsZoneAll') }));
  const edit = button({ label: live ? 'Edit their page' : 'Lay out their page', kind: 'line', press: call('_zvsZoneTab', 'edit') });
  const day = button({ label: 'Plan a showing day', press: call('_sdfOpen', { zoneId: id }) });
  return html`${stage().go(html`${edit}${day}${live && button({ label: 'Open their page', press: call('_roomLookAt', Z.url) })}`)}
    ${card({ title: 'Where they stand', actions: update, body: brief ? html`<p class="zvm-queued">${brief}</p>` : empty({ text: 'No summary yet.' }) })}
    ${card({ title: 'The way to their home', body: processHtml(id, steps, at) })}
    ${card({ title: 'On their page', count: feed.length, actions: check, body: feed.length > 0 ? html`${shown.map(feedRow)}${rest}` : empty({ text: none }) })}
    ${card({ title: 'Homes', count: homes.length, body: homes.length > 0 ? html`${homes.map(homeRow)}` : empty({ text: 'No home was starred, shown or asked for yet.' }) })}
    ${feedback.length > 0 && card({ title: 'After the showings', count: feedback.length, body: html`${feedback.map(saidRow)}` })}
    ${card({ title: 'People', count: people.length, body: html`${people.map((one) => row({ title: one.name, detail: one.email, press: call('_zvsRec', 'contact', one.id) }))}` })}`;
}

const headOf = ({ live, name }: StartZone): Html => stage().band({ kicker: `Rudi Zadu · ${live ? 'Live' : 'Not published'}`, name });

on._zvsView<ZoneView>('zone', {
  draw(view) {
    const { Z, tab } = view;
    const head = headOf(Z);
    const row = _zeTabs(Z, tab);
    if (tab === 'edit') return html`${head}${row}<div id="zeSettings" data-zone="${Z.id}"></div><div id="zeSlot"></div>`;
    return html`${head}${row}${tab ? html`<div id="zeBody"></div>` : overview(view)}`;
  },
  after: _zeAfter,
  before: putAway,
  // The editor has a preview of its own to fill the room.
  hasBox: ({ tab }) => tab !== 'edit',
});

/** Gives a buyer their page, or opens the one that they have. */
export async function newZone(who = ''): Promise<void> {
  if (!who) return void on._zvsFocus('create a rudi zadu for ');
  const said = `create a rudi zadu for ${who}`;
  const place = waiting(said);
  const answer = await ask(recordSearch, { type: 'contact', q: who, mode: 'work' });
  if (stage().ST.cur !== place) return;
  if (!answer.ok) return failed('The search did not answer', answer.error);
  const hits = answer.results.filter(({ entityType, otherSide }) => entityType === 'contact' && !otherSide);
  const same = hits.filter(({ name }) => comparableName(name) === comparableName(who));
  const person: RecordHit | undefined = same.length === 1 ? same[0] : hits.length === 1 ? hits[0] : undefined;
  if (person) return zoneFor(person.id, person.name, said);
  stage().done(
    hits.length > 0
      ? ({ view: 'pick', said, term: who, rs: hits.slice(0, 20), focus: 'zone' } as ViewState)
      : ({ view: 'none', said, term: who } as ViewState),
  );
}

function failed(title: string, msg: string): void {
  stage().takeBack();
  on.showToast({ kind: 'error', title, msg });
}

export async function zoneFor(contactId: string, name: string, said = ''): Promise<void> {
  const place = waiting(said);
  const owned = await ask(zonesForContact, { id: contactId });
  if (stage().ST.cur !== place) return;
  if (!owned.ok) return failed('Not created', owned.error);
  const [first] = owned.zones;
  if (first) {
    on.showToast({ kind: 'info', title: `${name} already has a Rudi Zadu`, msg: 'One per buyer. Here it is.' });
    return openZone(first.id, { said });
  }
  const made = await ask(createBuyerZone, { contactIds: [contactId] });
  if (!made.ok) return failed('Not created', made.error);
  await openZone(made.id, { said });
}
