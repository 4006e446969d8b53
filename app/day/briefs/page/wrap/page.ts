/** The last page of the day: what got done, what is open, and what tomorrow begins with. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, figure, pageHead, row, tryAgain, waitingRows, icon as drawIcon } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { counted } from '#core/shared/counted.ts';
import { daysUntil, dueLabel } from '#day/calendar/shared/due.ts';
import { type EveningWrap, eveningWrap, type TaskRow, type ZoneActivity } from '../../shared/morning-brief.ts';
import { _briefExtrasHtml, _briefFetchExtras } from '../morning/grids.ts';
import { _briefTaskIcon } from '../morning/tasks.ts';
import { _wrapRating } from './rating.ts';
import { teeUpChips } from './tee-up.ts';

export let _wrapData: EveningWrap | undefined;

/** Whom a task is about, the name first. */
export function _wrapTaskWho({ linkedName = '', company = '', who = '' }: Partial<TaskRow>): Html {
  const [name, firm] = [linkedName.trim(), company.trim()];
  const other = firm !== name && firm;
  if (name || other) return html`<span class="cut">${name && html`<b>${name}</b>`}${name && other && ' · '}${other}</span>`;
  if (who) return html`<span class="cut">${who}</span>`;
  return html`<span class="soon" title="This task is not linked to a contact, company or deal. Open it to link one.">not linked to an account</span>`;
}

function taskLine(task: TaskRow): Html {
  const { id, subject, dueDate, activityType, doneBy } = task;
  const due = dueDate && figure(dueLabel(dueDate), daysUntil(dueDate) < 0 ? 'late' : 'muted');
  const mark = html`<span class="muted">${drawIcon(_briefTaskIcon(activityType), 's')}</span>`;
  return row({
    mark,
    title: subject,
    detail: html`${_wrapTaskWho(task)}${doneBy && html`<span>${doneBy}</span>`}${due}`,
    press: call('_briefTaskOpenAny', id),
  });
}

function zoneLine({ id, name, views, questions, forms, unanswered }: ZoneActivity): Html {
  const did = [views && counted(views, 'view'), questions && counted(questions, 'question'), forms && counted(forms, 'form')];
  return row({
    title: name || 'A zone',
    detail: did.filter(Boolean).join(' · ') || 'activity',
    ...(id && { press: call('_briefOpenRoomInbox', id), figure: unanswered || questions ? 'Answer ›' : 'Open ›' }),
  });
}

const list = (title: string, count: number, lines: readonly Html[], none = ''): Html | '' =>
  lines.length || none
    ? card({
        title,
        count: count || undefined,
        body: lines.length
          ? html`${lines}${count > lines.length && html`<p class="muted">${count - lines.length} more</p>`}`
          : empty({ text: none }),
      })
    : '';

export function _wrapHtml(day: EveningWrap): Html {
  const { suggestions, tasksDone, tasksOpen, tasksAhead, emailsSent, replies, dealsMoved, done, open, ahead, zones } = day;
  const { icon, title, line } = _wrapRating(day);
  const counts = [
    [tasksDone, 'task done', 'tasks done'],
    [emailsSent, 'mail sent', 'mails sent'],
    [replies, 'reply', 'replies'],
    [dealsMoved.length, 'deal moved', 'deals moved'],
  ] as const;
  const moved = dealsMoved.map(({ id, name, company, stage }) =>
    row({ title: [name, company].filter(Boolean).join(' · '), detail: `now ${stage}`, press: call('_briefGo', 'opportunity', id) }),
  );
  return html`${pageHead({ title: 'Session Wrap-up', actions: button({ label: 'Morning brief', small: true, press: call('goPanel', 'brief') }) })}
    <div class="wrap-rating">${drawIcon(icon)}<div><h2>${title}</h2><p class="muted">${line}</p></div></div>
    <p class="wrap-counts">${counts.map(([count, one, many]) => html`<span><b class="num">${count}</b> ${count === 1 ? one : many}</span>`)}</p>
    <p class="wrap-tee">${teeUpChips(suggestions, () => repaint(day))}</p>
    <div class="wrap-grid">
      <div>${list('Still open', tasksOpen, open.map(taskLine), 'Nothing that was due is left.')}${list('Coming up', tasksAhead, ahead.map(taskLine))}</div>
      <div>${list('Deals that moved', moved.length, moved)}${list('Zones that were read', zones.length, zones.map(zoneLine))}${list('Done today', tasksDone, done.map(taskLine))}${_briefExtrasHtml(false)}</div>
    </div>`;
}

/** Draws the same day again, unless another was drawn since or the page is out of view. */
function repaint(day: EveningWrap): void {
  const body = document.getElementById('wrapBody');
  if (_wrapData === day && body?.offsetParent) rewrite(body, _wrapHtml(day));
}

export async function _wrapRenderPage(): Promise<void> {
  const body = document.getElementById('wrapBody');
  if (!body) return;
  if (!body.firstElementChild) body.innerHTML = waitingRows({ title: 'Wrapping up the day…', rows: 6 }).text;
  const [answer] = await Promise.all([ask(eveningWrap, {}), _briefFetchExtras()]);
  if (!answer.ok)
    return void (body.innerHTML = html`${pageHead({ title: 'Session Wrap-up' })}${empty({
      text: 'Could not build the wrap.',
      action: tryAgain(call('_wrapRenderPage')),
      alert: true,
    })}`.text);
  _wrapData = answer;
  rewrite(body, _wrapHtml(answer));
}

export async function openWrap(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#wrapBody')) place.innerHTML = '<div id="wrapBody"></div>';
  await _wrapRenderPage();
}

export function _wrapOpen(): void {
  void on.goPanel('wrap');
}
