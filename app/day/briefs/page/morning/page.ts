/** The day's working list: each line is acted on where it stands. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, card, empty, iconButton, pageHead, row, tryAgain, waitingRows } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { counted } from '#core/shared/counted.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { unmatchedKey } from '#mail/mailbox/shared/inbox-lists.ts';
import {
  type DraftRow,
  type HotRow,
  type Idea,
  type LinkedinTouch,
  type MeetingRow,
  type MorningBrief,
  morningBrief,
} from '../../shared/morning-brief.ts';
import type { RepliesWaiting } from '../../shared/reply-triage.ts';
import { skinBrief } from '../skin/skin.ts';
import { categoryPill } from '../triage/category.ts';
import { _replyTriageFetch } from '../triage/read.ts';
import { noteBrief } from '../wrap/tee-up.ts';
import { _briefExtrasHtml, _briefFetchExtras, titleAt } from './grids.ts';
import { holdInHand } from './in-hand.ts';
import { _briefLoadMuted, _briefUpdateAllCounts, showPeople } from './people.ts';
import { _briefRoomsLoad, beginZones } from './rooms.ts';
import { pickBox, sectionCard } from './section-card.ts';
import { stallCard } from './stall-card.ts';
import { _briefData, keepBrief, keepPicked } from './state.ts';
import { todayCard } from './today-grid.ts';

let replies: RepliesWaiting | undefined;

function hotRow({ type, id, name, company, why, opens, clicks, replies: answers }: HotRow): Html {
  const did = [clicks && counted(clicks, 'click'), opens && counted(opens, 'open'), answers && counted(answers, 'reply', 'replies')];
  return row({
    mark: pickBox('hot', { type, id }, name),
    title: [name, company].filter(Boolean).join(' · '),
    detail: why,
    detailFigure: did.filter(Boolean).join(', '),
    press: call('_briefGo', type, id),
    actions: html`${button({ label: 'Draft', icon: 'mail', small: true, press: call('_briefDraftOne', type, id) })}
      ${iconButton({ label: 'Snooze or mute', icon: 'more', small: true, press: call('_briefMore', element, 'hot', type, id) })}`,
  });
}

const hotCard = (people: readonly HotRow[]): Html | '' =>
  people.length
    ? sectionCard('hot', {
        title: html`<span>Hot right now</span> <span class="num muted">${people.length}</span>`,
        body: html`${people.map(hotRow)}`,
        actions: ['draft', 'task', 'unhot', 'dismiss'],
      })
    : '';

function draftLine({ id, name, company, subject, snippet }: DraftRow): Html {
  return row({
    title: html`<span class="cut"><b>${name}</b>${company && ` · ${company}`}</span>`,
    detail: html`<span class="cut">${subject || '(no subject)'}${snippet && html` <span class="muted">— ${snippet}</span>`}</span>`,
    press: call('_briefPreviewDraft', id),
    actions: html`${button({ label: 'Send', icon: 'send', small: true, press: call('_briefSendDraft', id, element) })}
      ${iconButton({ label: 'Dismiss this draft', icon: 'close', small: true, press: call('_briefDiscardDraft', id, element) })}`,
  });
}

const draftsCard = (drafts: readonly DraftRow[]): Html | '' =>
  drafts.length > 0
    ? card({ title: 'Drafts ready to send', count: drafts.length, body: drafts.map(draftLine), more: { 'data-zvbsec': 'drafts' } })
    : '';

function touchLine({ id, name, company, subject, url, message }: LinkedinTouch): Html {
  return row({
    title: [name || subject, company].filter(Boolean).join(' · '),
    detail: message || 'Connect, without a note',
    actions: button({ label: 'Copy & open', icon: 'link', small: true, press: call('_briefLiGo', id, url) }),
    more: { id: `liTask_${id}` },
  });
}

function meetingLine(meeting: MeetingRow): Html {
  const { title, time, start, source, activityId, linkedType, linkedId, linkedName, prospectName, location, calName, joinUrl } = meeting;
  const join = joinUrl && html`<a class="btn sm" href="${joinUrl}" target="_blank" rel="noopener">Join</a>`;
  return row({
    title,
    figure: time,
    detail: linkedName || prospectName || location || calName || 'Nobody linked',
    press: activityId
      ? call('_briefTaskOpen', activityId)
      : source === 'record' && linkedId
        ? call('_openEntityPage', linkedType, linkedId)
        : call('_briefOpenCal', start),
    ...(join && { actions: join }),
  });
}

function ideaLine({ title, detail, people }: Idea, at: number): Html {
  const press = people.length ? call('_briefBizPeople', at) : call('_zvInbAAcct', unmatchedKey);
  return row({ title, detail, press, more: { 'data-idea': at } });
}

function ideas(given: readonly Idea[]): Html | '' {
  if (!given.length) return '';
  const body = html`${given.map(ideaLine)}<div id="briefBizPeople" hidden></div>`;
  return card({ title: 'Worth doing', body, more: { 'data-zvb': 'biz' } });
}

function waitingReplies(): Html | '' {
  if (!replies?.total) return '';
  const lines = replies.items.slice(0, 3).map((reply) =>
    row({
      title: html`<span class="cut">${reply.name}</span>${categoryPill(reply)}`,
      detail: reply.subject || '(no subject)',
      press: call('goPanel', 'triage'),
    }),
  );
  const all = button({ label: 'Work through them', small: true, press: call('goPanel', 'triage') });
  return card({ title: 'Replies waiting on you', count: replies.total, actions: all, body: lines });
}

const day = localFormat(undefined, { weekday: 'long', month: 'long', day: 'numeric' });

export function _briefHtml(brief: MorningBrief, now: Date = new Date()): Html {
  const { today, meetings, hot, stalling, drafts, linkedin, bizIdeas, summary = {} } = brief;
  const touches =
    linkedin.length > 0 &&
    card({ title: 'LinkedIn touches', count: linkedin.length, body: linkedin.map(touchLine), more: { 'data-zvbsec': 'linkedin' } });
  const work = [waitingReplies(), draftsCard(drafts), hotCard(hot), stallCard(stalling, summary['stalling']), touches].filter(Boolean);
  const nothing = summary['closing'] ? 'No reply and no draft waits for you.' : 'No reply, no draft and no deal waits for you.';
  const actions = html`<span id="briefMuted"></span>${button({ label: 'Wrap up', icon: 'check', small: true, press: call('goPanel', 'wrap') })}
    ${iconButton({ label: 'Drafts overnight', icon: 'settings', small: true, press: call('_briefSettingsOpen') })}`;
  return html`<div>
    <header data-zvb="head"><h1>${titleAt(now)}</h1><span class="muted">${day.format(now)}</span><span class="grow"></span>${actions}</header>
    <p data-zvb="line">${today.length} due, ${meetings.length} meetings</p>
    <div data-zvb="lanes"><div data-zvb="main"><div id="briefRooms" hidden></div>${work.length > 0 ? work : empty({ text: nothing })}${_briefExtrasHtml(true)}
      <div id="briefQvlMount" hidden></div></div>
      <div data-zvb="side">${ideas(bizIdeas)}${todayCard(today, summary['today'])}
        ${card({ title: 'Meetings', count: meetings.length || undefined, body: meetings.length ? meetings.map(meetingLine) : empty({ text: 'No more meetings today.' }), more: { 'data-zvbsec': 'meetings' } })}</div></div>
  </div>`;
}

/** Draws the brief anew from what is known of it. */
export function _briefRenderFromCache(): void {
  const body = document.getElementById('briefBody');
  if (!body || !_briefData) return;
  keepPicked();
  const goOn = holdInHand(body);
  if (rewrite(body, _briefHtml(_briefData))) {
    skinBrief();
    goOn();
    showPeople();
    _briefUpdateAllCounts();
  }
  void on._qvlWaitingInto('briefQvlMount');
  void _briefRoomsLoad(body);
  void _briefLoadMuted();
}

/** Asks for the day's brief and draws it; one that shows stays until then. */
export async function _briefRenderPage(): Promise<void> {
  const body = document.getElementById('briefBody');
  if (!body) return;
  if (!body.firstElementChild) body.innerHTML = waitingRows({ title: 'Loading your brief…', rows: 6 }).text;
  beginZones();
  const [answer, waiting] = await Promise.all([ask(morningBrief, {}), _replyTriageFetch(), _briefFetchExtras()]);
  if (!answer.ok)
    return void (body.innerHTML = html`${pageHead({ title: titleAt(new Date()) })}${empty({
      text: 'Could not load the brief.',
      action: tryAgain(call('_briefRenderPage')),
      alert: true,
    })}`.text);
  replies = waiting.ok ? waiting : undefined;
  keepBrief(answer);
  noteBrief(answer);
  _briefRenderFromCache();
}

export async function openBrief(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#briefBody')) place.innerHTML = '<div id="briefBody"></div>';
  await _briefRenderPage();
}

export function _briefOpen(): void {
  void on.goPanel('brief');
}

/** Shows the calendar at the day of a meeting; a time that can't be read leaves it where it is. */
export async function _briefOpenCal(start: string): Promise<void> {
  await on.goPanel('activities');
  const at = new Date(start);
  if (Number.isNaN(at.getTime())) return;
  on._actState.cursor = new Date(`${localDay(at)}T12:00`);
  on._actRender();
}

/** Registers a person for the composer, and opens it for them alone. */
export async function _briefMatchEmail(email: string, name: string, contactId: string): Promise<void> {
  const { first: firstName, last: lastName } = splitName(name);
  try {
    const person = { email, name, firstName, lastName, id: contactId };
    on._entityContactObjs[email] = { ...person, jobTitle: '', companyId: '', company: '', url: '' };
    await on._openEntityEngageModal('email', [email]);
  } catch {
    on.showToast({ kind: 'error', title: 'Could not open the composer' });
  }
}

/** The text of a meeting's preparation, line by line. */
export function _briefPrepFormat(prep: string): Html {
  const lines = prep.split('\n').map((given) => {
    const line = given.trim();
    if (!line) return html`<div class="prep-gap"></div>`;
    if (line.length <= 40 && /\p{L}.*\p{L}.*\p{L}/u.test(line) && line === line.toUpperCase()) return html`<h4>${line}</h4>`;
    const bullet = /^[-*•]\s*(.*)$/.exec(line);
    return bullet ? html`<div${attributes({ class: 'prep-point' })}>${bullet[1]}</div>` : html`<div>${line}</div>`;
  });
  return html`${lines}`;
}
