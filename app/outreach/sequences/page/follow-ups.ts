/** The Follow-ups page: who is due a mail on each of the next seven days. */
import { startWorker, type RunNews } from '#book/imports/shared/run.ts';
import { normalizeLinkedinUrl } from '#book/records/shared/web-address.ts';
import { ask } from '#core/page/ask.ts';
import { drawInto, rewriteInto, show } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, pageHead, pill, row, partHead, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { dueFollowUps, type DueFollowUps, type DuePerson } from '../shared/queue-routes.ts';
import { byId, enable, runLine, sayRun } from './parts.ts';

let known: DueFollowUps | undefined;
/** −1 for the overdue, else days from today. */
let shownDay = 0;

const counters = { Today: 'fuCountToday', Tomorrow: 'fuCountTomorrow', 'This week': 'fuCountWeek', Overdue: 'fuCountOverdue' };
const dateWords = (date: string, form: Intl.DateTimeFormatOptions): string => new Date(`${date}T00:00`).toLocaleDateString('en-US', form);
const weekday = (date: string): string => dateWords(date, { weekday: 'short' });
const monthDay = (date: string): string => dateWords(date, { month: 'numeric', day: 'numeric' });

export function _followupsOpen(place: HTMLElement): Promise<void> {
  const run = { id: 'followupRunBtn', title: 'Sends the follow-ups of everyone who is due today or overdue' };
  const actions = [
    button({ label: 'Stop', icon: 'stop', press: call('stopRun'), more: { id: 'followupStopBtn', hidden: true } }),
    button({ label: 'Run', icon: 'play', kind: 'primary', disabled: true, press: call('runFollowupScript'), more: run }),
  ];
  const paging = [
    iconButton({
      label: 'The day before',
      icon: 'left',
      small: true,
      press: call('_followupsDay', -1, true),
      more: { id: 'followupPrevBtn' },
    }),
    iconButton({
      label: 'The next day',
      icon: 'right',
      small: true,
      press: call('_followupsDay', 1, true),
      more: { id: 'followupNextBtn' },
    }),
  ];
  if (!byId('followupList'))
    place.innerHTML = html`${pageHead({ title: 'Follow-ups', actions })}<div class="seq-scroll">
      <dl class="seq-counters">${Object.entries(counters).map(([name, id]) => html`<div><dt>${name}</dt><dd class="num" id="${id}"></dd></div>`)}</dl>
      <div id="followupWeek" class="seq-week"></div>
      ${runLine('followup')}<div id="followupLog" class="seq-log" role="log" aria-label="Log" tabindex="0" hidden></div>
      ${partHead({ title: html`<span id="followupDayLabel"></span>`, actions: paging })}<div id="followupList"></div></div>`.text;
  return loadFollowups();
}

export async function loadFollowups(): Promise<void> {
  if (!known) for (const id of Object.values(counters)) drawInto(id, html`...`);
  const answer = await ask(dueFollowUps, {});
  if (!answer.ok) {
    if (!known) for (const id of Object.values(counters)) drawInto(id, html`–`);
    return drawInto('followupList', empty({ text: answer.error, alert: true, action: tryAgain(call('loadFollowups')) }));
  }
  known = answer;
  renderFollowups();
}

export function renderFollowups(): void {
  if (!known) return;
  const { due, days, overdue } = known;
  const counts = [due.length, days[1]?.count ?? 0, days.reduce((sum, { count }) => sum + count, 0), overdue.length];
  for (const [at, id] of Object.values(counters).entries()) rewriteInto(id, html`${counts[at]}`);
  const cell = ({ date, count }: DueFollowUps['days'][number], at: number): Html =>
    html`<button type="button" onclick="${call('_followupsDay', at)}"><span>${weekday(date)} ${monthDay(date)}</span>
      <b class="num ${count ? '' : 'muted'}">${count}</b><span class="muted sm">${count === 1 ? 'followup' : 'followups'}</span></button>`;
  rewriteInto('followupWeek', html`${days.map(cell)}`);
  _followupsDay(overdue.length ? -1 : 0);
}

export function _followupsDay(day: number, isStep = false): void {
  shownDay = isStep ? shownDay + day : day;
  renderFollowupDay();
}

function personRow(person: DuePerson): Html {
  const { email, company, nextType, linkedIn, nam } = person;
  const name = personName(person);
  return row({
    mark: html`<input type="checkbox" class="chk" value="${email}" aria-label="Select ${name}" onchange="${call('onFollowupCheck')}" />`,
    title: html`<b class="strong">${name}</b><span class="muted cut">${company}</span>`,
    detail: `${email} · next: ${nextType}`,
    actions: html`${linkedIn && html`<a class="link" href="${normalizeLinkedinUrl(linkedIn)}" target="_blank" rel="noopener noreferrer">in ↗</a>`}${nam && pill(nam, 'muted')}`,
  });
}

export function renderFollowupDay(): void {
  const day = known?.days[shownDay];
  const people = shownDay === -1 ? known?.overdue : day?.contacts;
  if (!people) return;
  const name = day ? `${['Today', 'Tomorrow'][shownDay] ?? weekday(day.date)} ${monthDay(day.date)}` : 'Overdue';
  rewriteInto('followupDayLabel', html`${name} (${people.length})`);
  rewriteInto('followupList', people.length ? html`${people.map(personRow)}` : empty({ text: 'No followups for this day' }));
  enable('followupPrevBtn', shownDay > -1);
  enable('followupNextBtn', shownDay < 6);
  onFollowupCheck();
}

export function onFollowupCheck(): void {
  enable('followupRunBtn', document.querySelector('#followupList input:checked') !== null);
}

function endRun(state: 'done' | 'error', words: string): void {
  sayRun('followup', state, words);
  show('followupStopBtn', false);
  onFollowupCheck();
}

export async function runFollowupScript(): Promise<void> {
  if (on.isRunning) return sayRun('followup', 'error', 'Script is already running.');
  // The page may have stood open since yesterday.
  const now = await ask(dueFollowUps, {});
  if (!now.ok) return sayRun('followup', 'error', now.error);
  const people = new Set([...now.due, ...now.overdue].map(({ email }) => email)).size;
  if (!people) return sayRun('followup', 'error', 'Nobody is due today or overdue.');
  const title = `Send the follow-ups of ${counted(people, 'person', 'people')} now?`;
  if (!(await showConfirm(title, ['Everybody who is due today or overdue gets theirs, ticked or not.'], 'Send them'))) return;
  on.logTarget = 'followupLog';
  drawInto('followupLog', '');
  on.appendLog('$ outreach-worker [followups]');
  enable('followupRunBtn', false);
  show('followupStopBtn', true);
  sayRun('followup', 'running', 'Generating follow-up emails...');
  const answer = await ask(startWorker, { mode: 'followups' });
  if (!answer.ok) endRun('error', `✗ ${answer.error || 'Error starting script'}`);
}

/** Follows the end of a run that this page started. */
export function followRun(news: RunNews): void {
  if (news.state !== 'ended' || byId('followupStopBtn')?.hidden !== false) return;
  endRun(news.error ? 'error' : 'done', news.error ?? 'Done');
  void loadFollowups();
}
