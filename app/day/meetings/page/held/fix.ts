/** The sheet that puts a held meeting on the right day and account. */
import { ask, noServer } from '#core/page/ask.ts';
import { drawInto, show, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field, openDialog } from '#core/page/kit.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { instantOf, localDay } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { activitiesFor, activityList } from '#day/calendar/shared/activity-routes.ts';
import { correctMeeting, dayOfMeeting, isMeeting, isWithoutHour, mergeMeetings } from '../../shared/log.ts';

/** One sheet at a time: the meeting, the day on which it stands, and the account that it is to move to. */
let sheet: { id: string; was: string; to: { id: string; name: string } | null } | null = null;

function paint(): void {
  drawInto('zvMeetFixAcct', html`${sheet?.to ? `Will move to ${sheet.to.name}` : 'Stays on the account it is on'}`);
  show('zvMeetFixUndo', Boolean(sheet?.to));
  show('zvMeetFixErr', false);
}
function refuse(why: string): void {
  drawInto('zvMeetFixErr', html`${why}`);
  show('zvMeetFixErr', true);
}

export function _zvMeetingFix(id: string, start: string, subject: string): void {
  sheet = { id, was: localDay(new Date(instantOf(start))), to: null };
  const dialog = openDialog({
    id: 'zvMeetFix',
    title: 'Fix date or account',
    width: 480,
    body: html`<p class="muted">${subject || 'The meeting'}. Its notes and its transcript move with it.</p>
      ${field({ label: 'Held on', type: 'date', value: sheet.was, change: call('_zvMeetingFixPaint'), more: { id: 'zvMeetFixDate', max: localDay(new Date()) } })}
      <div class="field">
        <label for="zvMeetFixPick">Account</label><span class="grow" id="zvMeetFixAcct"></span>
        ${button({ label: 'Undo', small: true, press: call('_zvMeetingFixTo', ''), more: { id: 'zvMeetFixUndo' } })}
        ${button({ label: 'Choose…', small: true, press: call('_zvMeetingFixPick'), more: { id: 'zvMeetFixPick', 'aria-label': 'Choose the account' } })}
      </div>
      <div id="zvMeetFixTwins"></div>
      <p id="zvMeetFixErr" class="says late" role="alert" hidden></p>`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Save', kind: 'primary', press: call('_zvMeetingFixSave'), more: { id: 'zvMeetFixSave', type: 'submit' } }),
    ],
    closed: () => (sheet = null),
  });
  dialog.querySelector('form')?.addEventListener('submit', (sent) => sent.preventDefault());
  paint();
  void offerToMerge(sheet);
}

export function _zvMeetingFixPaint(): void {
  paint();
}
export function _zvMeetingFixTo(id: string, name = ''): void {
  if (sheet) sheet.to = id ? { id, name } : null;
  paint();
}
export async function _zvMeetingFixPick(): Promise<void> {
  const picked = await on._zvCompanyPick({ title: 'Which account was it with?', partners: true });
  if (picked && 'id' in picked) _zvMeetingFixTo(picked.id, picked.name);
}

/** Other meetings of the day on the page's record may be the same one, logged twice. */
async function offerToMerge(opened: NonNullable<typeof sheet>): Promise<void> {
  const page = on._entityDetailState;
  const answer = page && (await ask(activityList, activitiesFor(page.type, page.id)));
  if (!answer?.ok || sheet !== opened) return;
  const own = answer.activities.find(({ id }) => id === opened.id);
  const isTwin = (one: Activity): boolean =>
    one.id !== opened.id && (isMeeting(one) || isWithoutHour(one)) && one.companyId === own?.companyId && dayOfMeeting(one) === opened.was;
  // The row that stays is the one that knows its hour.
  const merge = ({ id, meetingStart }: Activity): ReturnType<typeof call> =>
    meetingStart && !own?.meetingStart ? call('_zvMeetingMerge', opened.id, id) : call('_zvMeetingMerge', id, opened.id);
  const twins = answer.activities.filter(isTwin);
  const lines = twins.map(
    (twin) =>
      html`<div class="field"><span class="grow cut">Also on ${nearDay(opened.was)}: ${twin.subject || 'a meeting'}</span>
        ${button({ label: 'Same meeting', small: true, press: merge(twin), more: { title: 'Make one row of the two; the notes of both stay' } })}
      </div>`,
  );
  drawInto('zvMeetFixTwins', html`${lines}`);
}

export async function _zvMeetingMerge(from: string, into: string): Promise<void> {
  const lines = ['The notes of both stay on one row. The other row goes.'];
  if (!(await on.showConfirm('One meeting, logged twice?', lines, 'Make it one'))) return;
  const answer = await ask(mergeMeetings, { from, into });
  if (!answer.ok) return refuse(answer.error);
  document.querySelector<HTMLDialogElement>('#zvMeetFix')?.close();
  on.showToast({ kind: 'success', title: 'One meeting now', msg: answer.activity.subject ?? '' });
  await on._entityDetailRefresh();
}

export async function _zvMeetingFixSave(): Promise<void> {
  if (!sheet) return;
  const { id, was, to } = sheet;
  const day = typed('zvMeetFixDate');
  if (!day) return refuse('Pick the day it was held.');
  if (day === was && !to) return refuse('Nothing is changed yet: pick another day, or another account.');
  const save = document.querySelector<HTMLButtonElement>('#zvMeetFixSave');
  const setSaving = (isSaving: boolean): unknown =>
    save && Object.assign(save, { disabled: isSaving, textContent: isSaving ? 'Saving…' : 'Save' });
  setSaving(true);
  const answer = await ask(correctMeeting, { activityId: id, ...(day !== was && { date: day }), ...(to && { companyId: to.id }) });
  if (!answer.ok) {
    setSaving(false);
    return refuse(answer.error === noServer ? 'The app did not answer. Nothing was changed.' : answer.error || 'It could not be saved.');
  }
  if (!answer.changed.length) {
    setSaving(false);
    return refuse('It stands on that day and that account already.');
  }
  document.querySelector<HTMLDialogElement>('#zvMeetFix')?.close();
  const msg = `“${answer.subject || 'The meeting'}” is now ${answer.changed.join(', ')}.`;
  on.showToast({ kind: 'success', title: 'Meeting corrected', msg });
  await on._entityDetailRefresh();
}
