import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, checked, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { inTurn } from '#core/page/in-turn.ts';
import { button, card, toggle } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import * as routes from '../../shared/detected.ts';
import type { MeetingEnd, MeetingOffer, MeetingQuestion, NoScope, SeenPerson } from '../../shared/detected.ts';
import { savePrepSettings } from '../../shared/prep.ts';
import { isMeetingTaken, takeMeeting } from '../calls/kept-recordings.ts';
import { _txRec, _txT0, _zvMeetCtx, forMeeting, isRecording } from '../calls/recording.ts';

/** No offer shows while this holds. */
export let _zvMeetOfferOff = false;
/** What was offered in this window already. */
export const _zvMeetSeen: Record<string, true> = {};
/** The last offer shown. */
export let _zvMeetOffer: MeetingOffer | undefined;

const inId = (text: string): string => text.replace(/[^\w-]/g, '');
const recordingTitle = (title: string): string => `● Recording — ${title}`;

/** Offers may have been turned on again in another window. */
async function offerIfOnAgain(offer: MeetingOffer): Promise<void> {
  const answer = await ask(routes.recordPrefs, {});
  if (!answer.ok || !answer.offer) return;
  _zvMeetOfferOff = false;
  _zvMeetingOffer(offer);
}

/** A meeting has started: offers to record it, once. */
export function _zvMeetingOffer(offer?: MeetingOffer): void {
  if (!offer?.sessionId || _zvMeetSeen[offer.sessionId]) return;
  if (_zvMeetOfferOff) return void offerIfOnAgain(offer);
  _zvMeetSeen[offer.sessionId] = true;
  if (isRecording()) return;
  _zvMeetOffer = offer;
  const { app, title, companyName, participants = [], activityId, onCalendar } = offer;
  const names = participants.flatMap(({ name }) => name || []).slice(0, 3);
  const about = [companyName || app, names.join(', '), activityId || onCalendar ? '' : 'not on the calendar'].filter(Boolean).join(' · ');
  on.showToast({
    id: 'zvMeetOffer',
    kind: 'info',
    persistent: true,
    title: `● ${title || 'Meeting'} is starting`,
    msg: `${about}. Record both sides? Transcribed on this Mac; nothing leaves it.`,
    actionLabel: 'Record this meeting',
    onclickJs: call('_zvMeetRecordStart'),
    onDismiss: () => _zvMeetDecline('meeting'),
  });
}

/** The user's no. The server remembers it, so that a reload brings nothing back. */
export async function _zvMeetDecline(scope: NoScope): Promise<void> {
  const { sessionId = '', app = '', title = '', windowTitle } = _zvMeetOffer ?? {};
  on.dismissToast('zvMeetOffer');
  const sent = ask(routes.declineRecording, { sessionId, app, title: windowTitle || title, scope });
  if (scope === 'meeting')
    on.showToast({
      id: 'zvMeetNo',
      kind: 'info',
      title: 'Won’t ask about this meeting again',
      msg: 'Never offer to record any meeting?',
      actionLabel: 'Stop asking entirely',
      onclickJs: call('_zvMeetDecline', 'always'),
    });
  const answer = await sent;
  // A second no in a row means the same, and the user should know.
  if (scope !== 'always' && (!answer.ok || answer.offer)) return;
  _zvMeetOfferOff = true;
  on.dismissToast('zvMeetNo');
  on.showToast({ kind: 'success', title: 'I will stop offering to record', msg: 'Turn it back on in Settings → My Info.' });
}

export async function _zvMeetRecordStart(): Promise<void> {
  const offer = _zvMeetOffer;
  if (!offer) return;
  on.dismissToast('zvMeetOffer');
  const { title, companyId = '', participants = [], activityId = '', sessionId } = offer;
  if (!(await takeMeeting(sessionId)))
    return void on.showToast({
      kind: 'info',
      title: 'Another window records this meeting',
      msg: 'It stops by itself when the meeting ends.',
    });
  forMeeting({ title: title || 'Call', companyId, participants, activityId, sessionId });
  // What was begun by hand since the offer came is a recording of this meeting, and goes on.
  if (!isRecording()) await on._txToggleRecord();
  if (!isRecording()) return forMeeting(undefined);
  on.showToast({
    id: 'zvMeetRec',
    kind: 'success',
    persistent: true,
    title: recordingTitle(title || 'Call'),
    msg: 'Both sides, on this Mac. Stops by itself when the meeting window closes.',
    actionLabel: 'Stop now',
    onclickJs: call('_txToggleRecord'),
  });
}

export function _zvMeetingRenamed({ sessionId, title }: { sessionId: string; title: string }): void {
  if (!sessionId) return;
  if (title && _zvMeetCtx?.sessionId === sessionId) {
    forMeeting({ ..._zvMeetCtx, title });
    const line = document.querySelector('#zvMeetRec .toast-title');
    if (line) line.textContent = recordingTitle(title);
  }
  if (_zvMeetOffer?.sessionId === sessionId) _zvMeetOffer = { ..._zvMeetOffer, title };
}

export function _zvMeetingEnded(notice: MeetingEnd): void {
  const { sessionId, app, title, logged, pending } = notice;
  if (isRecording() && _zvMeetCtx?.sessionId === sessionId) {
    const minutes = Math.round((Date.now() - _txT0) / 60_000);
    on.showToast({
      kind: 'info',
      title: `Recording stopped — the ${app || 'meeting'} window closed`,
      msg: `${minutes} min captured. Transcribing now; press Record again if the call is still going.`,
      duration: 9000,
    });
    return _txRec?.stop();
  }
  if (logged)
    on.showToast({ kind: 'info', title: 'Meeting logged', msg: `${title || app} — marked as happened, with the real start and end.` });
  if (pending) _zvMeetPendingAsk(notice);
  if (_zvMeetOffer?.sessionId !== sessionId) return;
  on.dismissToast('zvMeetOffer');
  _zvMeetOffer = undefined;
}

const questionId = (sessionId: string): string => `zvMeetPending_${inId(sessionId)}`;

/** Asks whether a call that was on no calendar was a meeting. */
export function _zvMeetPendingAsk({ sessionId, app, title, companyName, durationMin }: MeetingQuestion): void {
  const id = questionId(sessionId);
  if (!sessionId || document.getElementById(id)) return;
  on.showToast({
    id,
    kind: 'warning',
    persistent: true,
    title: `Was that a meeting? ${title || app || ''}`.trim(),
    msg: `${phrase('', companyName, ' · ')}${app} · ${durationMin || 0} min, not on the calendar. Nothing is logged until you say so.`,
    actions: [
      { label: 'Log it on the timeline', js: call('_zvMeetPendingAnswer', sessionId, true) },
      { label: 'Not a meeting', js: call('_zvMeetPendingAnswer', sessionId, false) },
    ],
  });
}

export async function _zvMeetPendingAnswer(sessionId: string, log: boolean): Promise<void> {
  const answer = await ask(routes.confirmMeeting, { sessionId, log });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not save that', msg: answer.error || 'Try again from Calls.' });
  on.dismissToast(questionId(sessionId));
  on.showToast(
    answer.logged
      ? { kind: 'success', title: 'Meeting logged', msg: 'On the timeline with the real start and end.' }
      : { kind: 'info', title: 'Not logged', msg: 'zovira will not ask about that window again.' },
  );
  await on._zvMeetRecentLoad();
}

/** Says who is in the room, each time somebody new was seen. */
export function _zvMeetingRoster({ seen }: { sessionId: string; seen: SeenPerson[] }): void {
  if (!seen?.length) return;
  const names = seen.map(({ name, contactId, colleague }) => `${name}${contactId ? ' ✓' : colleague ? ' (us)' : ''}`);
  on.showToast({ id: 'zvMeetRoster', kind: 'info', title: `In the room: ${seen.length}`, msg: names.join(', ') });
  void on._zvMeetRecentLoad();
}

/** Asks for what the shell told while this window was loading. */
export async function _zvMeetLivePoll(): Promise<void> {
  const [offer, questions] = [_zvMeetOffer, [...document.querySelectorAll('[id^=zvMeetPending_]')]];
  const answer = await ask(routes.liveMeetings, {});
  if (!answer.ok) return;
  // What was answered in another window is not asked here any more.
  const isOpen = answer.recordOffer && answer.live.some(({ id }) => id === offer?.sessionId);
  if (offer && offer === _zvMeetOffer && (!isOpen || (await isMeetingTaken(offer.sessionId)))) on.dismissToast('zvMeetOffer');
  const waiting = new Set(answer.pending.map(({ id }) => questionId(id)));
  for (const { id } of questions) if (!waiting.has(id)) on.dismissToast(id);
  if (!answer.recordOffer) _zvMeetOfferOff = true;
  else
    for (const { id, ...meeting } of answer.live)
      if (!(await isMeetingTaken(id))) _zvMeetingOffer({ sessionId: id, ...meeting, participants: [] });
  for (const { id, ...question } of answer.pending) _zvMeetPendingAsk({ sessionId: id, ...question });
}

export async function _zvMeetRequestAccess(): Promise<void> {
  await ask(routes.requestAccess, {});
  on.showToast({
    kind: 'info',
    title: 'Asking macOS for Screen Recording',
    msg: 'Allow it, then quit and reopen zovira — the grant only takes effect on a fresh launch.',
    duration: 9000,
  });
  setTimeout(() => void on._zvMeetRecentLoad(), 2500);
}

/** Whoever is quick turns a switch before it is known how it stands. */
const settings = inTurn();

export function _meetSettingsOpen(place: HTMLElement): Promise<unknown> {
  const body = html`${toggle({
    label: 'Offer to record meetings when they start',
    change: call('_cfgSaveMeetOffer'),
    more: { id: 'cfgMeetRecordOffer' },
  })}
    <p id="cfgMeetDeclinedRow" class="hint"></p>
    ${toggle({ label: 'Prepare customer meetings a day ahead, with the AI', change: call('_cfgSaveMeetPrep', checked), more: { id: 'cfgMeetPrepAuto' } })}`;
  place.innerHTML = card({ title: 'Meetings', body }).text;
  return Promise.all([_cfgMeetOfferLoad(), loadPrepSetting()]);
}

async function loadPrepSetting(): Promise<void> {
  const config = await settings.read(() => ask(readConfig, {}));
  const auto = document.querySelector<HTMLInputElement>('#cfgMeetPrepAuto');
  // Without a word of the user's it is on.
  if (auto && !('ok' in config)) auto.checked = config.meetingPrep?.auto !== false;
}

export async function _cfgSaveMeetPrep(auto: boolean): Promise<void> {
  const saved = await settings.write(() => ask(savePrepSettings, { auto }));
  if (saved.ok)
    return void on.showToast({
      kind: 'success',
      title: auto ? 'Customer meetings are prepared ahead' : 'Meetings are prepared when you ask',
    });
  on.showToast({ kind: 'error', title: 'That was not saved', msg: saved.error });
  await loadPrepSetting();
}

const box = (): HTMLInputElement | null => document.querySelector('#cfgMeetRecordOffer');

export async function _cfgMeetOfferLoad(): Promise<void> {
  const answer = box() && (await settings.read(() => ask(routes.recordPrefs, {})));
  const ticked = box();
  if (!answer?.ok || !ticked) return;
  ticked.checked = answer.offer;
  _zvMeetOfferOff = !answer.offer;
  const { declined } = answer;
  const forget = button({ label: 'Forget them', small: true, press: call('_cfgClearMeetDeclined', element) });
  drawInto(
    'cfgMeetDeclinedRow',
    declined > 0
      ? html`${counted(declined, 'meeting')} you said no to — zovira will not offer to record ${declined === 1 ? 'it' : 'them'} again. ${forget}`
      : html`<span class="muted">No meetings declined.</span>`,
  );
}

export async function _cfgSaveMeetOffer(): Promise<void> {
  const offer = box()?.checked ?? true;
  const saved = await settings.write(() => ask(routes.changeRecordPrefs, { offer }));
  if (!saved.ok) {
    on.showToast({ kind: 'error', title: 'That was not saved', msg: saved.error });
    return _cfgMeetOfferLoad();
  }
  _zvMeetOfferOff = !offer;
  on.showToast({ kind: 'success', title: offer ? 'Meeting recording offers are on' : 'zovira will not offer to record meetings' });
}

export async function _cfgClearMeetDeclined(pressed: Element): Promise<void> {
  Object.assign(pressed, { disabled: true, textContent: 'Forgetting…' });
  const cleared = await ask(routes.changeRecordPrefs, { clear: true });
  await _cfgMeetOfferLoad();
  on.showToast(
    cleared.ok
      ? { kind: 'success', title: 'Cleared', msg: 'zovira may offer to record those meetings again.' }
      : { kind: 'error', title: 'That was not saved', msg: cleared.error },
  );
}
