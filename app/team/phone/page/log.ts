import './phone.css';
import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, element, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, pageHead, pill, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import {
  mobileLog,
  reassignNote,
  rescanNote,
  settleAction,
  settleConflict,
  type LogRow,
  type MobileLog,
  type OpenConflict,
} from '../shared/log.ts';

const when = localFormat(undefined, { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });

let loaded: LogRow[] = [];

export function openLog(place: HTMLElement): Promise<void> {
  if (place.querySelector('#mobileLogMount')) return _mobileLogRender();
  place.innerHTML = html`<div id="companyHubMount"></div>`.text;
  return loadCompanyHub();
}

function loadCompanyHub(): Promise<void> {
  drawInto(
    'companyHubMount',
    html`${pageHead({ title: 'Mobile log', actions: button({ label: 'Refresh', icon: 'refresh', press: call('loadCompanyHub') }) })}
    ${card({ title: 'Notes captured on your phone, and where each one landed', body: html`<div id="mobileLogMount"><p class="muted">Loading…</p></div>` })}`,
  );
  return _mobileLogRender();
}

function summaryOf({ count, days, unfiled, pendingActions }: MobileLog): Html {
  return html`<p class="phone-sum">${counted(count, 'note')} in the last ${days} days · ${unfiled ? html`<b class="soon">${unfiled} unfiled</b>` : 'all filed'}${pendingActions > 0 && html` · <b class="late">${pendingActions} waiting on you</b>`}</p>`;
}

function actionLine({ id, preview, status, result }: LogRow['actions'][number]): Html {
  const choices = [
    button({ label: 'Dismiss', small: true, press: call('_mobileActionRun', id, true) }),
    button({ label: 'Run', small: true, kind: 'line', press: call('_mobileActionRun', id, false) }),
  ];
  return html`<div class="phone-line"><span>${result || preview}</span>${status === 'proposed' ? choices : pill(status, 'muted')}</div>`;
}

const opening = (label: string, type: string, id: string): Html => button({ label, small: true, press: call('_openEntityPage', type, id) });

function _mobileLogRow({ id, text, capturedAt, aboutText, filedTo, unfiled, parse, tags, activity, actions }: LogRow, at: number): Html {
  const found = [
    phrase('about “', aboutText, '”'),
    phrase('names ', [parse?.person?.name, parse?.company?.name].filter(Boolean).join(' and ')),
    phrase('new: ', [parse?.newPerson?.name, parse?.newCompany?.name].filter(Boolean).join(' and ')),
    activity && `${activity.subject} on ${nearDay(activity.dueDate)}${phrase(' (“', activity.datePhrase, '”)')}`,
    ...tags.map((tag) => `#${tag}`),
  ].filter(Boolean);
  return html`<article class="phone-note">
    <div class="phone-line">
      <span>${unfiled ? pill('Unfiled', 'amber') : filedTo && opening(filedTo.label, filedTo.type, filedTo.id)} <span class="muted">${when.format(new Date(capturedAt))}</span></span>
      ${button({ label: 'Read again', small: true, press: call('_mobileLogRescan', id, element) })}
      ${button({ label: 'Assign', small: true, press: call('_mobileLogReassign', at) })}
    </div>
    <p>${text}</p>
    ${found.length > 0 && html`<p class="hint">${found.join(' · ')}</p>`}${actions.map(actionLine)}
  </article>`;
}

function conflictRow({ id, entityType, entityId, name, conflicts, capturedAt }: OpenConflict): Html {
  const shown = (value: string): string => (value ? `“${value}”` : 'nothing');
  return html`<article class="phone-note">
    <div class="phone-line">
      <span>${pill('Changed here meanwhile', 'amber')} ${opening(name, entityType, entityId)} <span class="muted">${when.format(new Date(capturedAt))}</span></span>
      ${button({ label: 'Keep what is here', small: true, press: call('_mobileConflictSettle', id, false) })}
      ${button({ label: 'Use the phone’s', small: true, kind: 'line', press: call('_mobileConflictSettle', id, true) })}
    </div>
    ${conflicts.map(({ field, mine, theirs }) => html`<p class="hint">${labelOf(field)}: here ${shown(mine)}, on the phone ${shown(theirs)}</p>`)}
  </article>`;
}

async function _mobileConflictSettle(id: string, take: boolean): Promise<void> {
  const settled = await ask(settleConflict, { id, take });
  if (!settled.ok) on.showToast({ kind: 'error', title: 'Could not settle it', msg: settled.error });
  else on.showToast({ kind: 'success', title: take ? 'Taken from the phone' : 'Kept as it is here' });
  await _mobileLogRender();
}

async function _mobileLogRender(): Promise<void> {
  const log = await ask(mobileLog, { days: 60 });
  if (!log.ok) {
    const text = html`<span class="late">${log.error || 'Could not load the mobile log.'}</span>`;
    return drawInto('mobileLogMount', empty({ text, action: tryAgain(call('_mobileLogRender')), alert: true }));
  }
  loaded = log.rows;
  const none = empty({
    text: `Nothing captured on the phone in the last ${log.days} days.`,
    action: button({ label: 'Pair a phone', small: true, press: call('_mobilePair') }),
  });
  drawInto(
    'mobileLogMount',
    html`${log.conflicts.map(conflictRow)}${loaded.length ? html`${summaryOf(log)}${loaded.map(_mobileLogRow)}` : none}`,
  );
}

async function _mobilePair(): Promise<void> {
  await on.goPanel('config');
  await on.switchConfigTab('system');
  document.querySelector('[data-cfg-card="Phone & LAN sync"]')?.scrollIntoView();
}

async function _mobileLogRescan(noteId: string, pressed: Element): Promise<void> {
  Object.assign(pressed, { disabled: true, textContent: 'Reading…' });
  const read = await ask(rescanNote, { noteId });
  Object.assign(pressed, { disabled: false, textContent: 'Read again' });
  if (!read.ok) return void on.showToast({ kind: 'error', title: 'Could not read it again', msg: read.error || 'No reason was reported.' });
  const { company, person, newPerson, newCompany } = read.parse;
  on.showToast(
    read.proposed
      ? {
          kind: 'success',
          title: `Read again — ${read.proposed} to add`,
          msg: [newPerson?.name, newCompany?.name].filter(Boolean).join(' · '),
        }
      : {
          kind: 'info',
          title: 'Read again',
          msg: [company, person, newPerson, newCompany].some((one) => one?.name) ? 'Nothing new to add.' : 'Still nothing it can place.',
        },
  );
  await _mobileLogRender();
}

async function _mobileActionRun(id: string, dismiss: boolean): Promise<void> {
  const { preview = '' } = loaded.flatMap(({ actions }) => actions).find((action) => action.id === id) ?? {};
  if (!dismiss && preview.includes('SENDS EMAIL') && !(await showConfirm(preview, ['This will send real email. Continue?']))) return;
  const settled = await ask(settleAction, { id, do: dismiss ? 'dismiss' : 'run' });
  on.showToast(
    settled.ok
      ? { kind: 'success', title: dismiss ? 'Dismissed' : 'Done', msg: settled.result.slice(0, 160) }
      : { kind: 'error', title: settled.error || 'Could not run it' },
  );
  await _mobileLogRender();
}

async function _mobileLogReassign(at: number): Promise<void> {
  const row = loaded[at];
  if (!row) return;
  const guess = row.companyName || row.parse?.company?.name || '';
  const account = await on._zvCompanyPick({ title: 'File this note under which account?', guess, partners: true });
  if (!account || 'create' in account) return;
  const moved = await ask(reassignNote, { noteId: row.id, entityType: 'company', entityId: account.id });
  if (!moved.ok) return void on.showToast({ kind: 'error', title: moved.error || 'Could not move it' });
  on.showToast({
    kind: 'success',
    title: 'Moved',
    msg: moved.movedActivity ? 'The note and its follow-up moved together.' : 'Note refiled.',
  });
  await _mobileLogRender();
}

interface Own {
  loadCompanyHub: typeof loadCompanyHub;
  _mobileLogRender: typeof _mobileLogRender;
  _mobilePair: typeof _mobilePair;
  _mobileLogRescan: typeof _mobileLogRescan;
  _mobileActionRun: typeof _mobileActionRun;
  _mobileConflictSettle: typeof _mobileConflictSettle;
  _mobileLogReassign: typeof _mobileLogReassign;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({
  loadCompanyHub,
  _mobileLogRender,
  _mobilePair,
  _mobileLogRescan,
  _mobileActionRun,
  _mobileConflictSettle,
  _mobileLogReassign,
} satisfies Own);
