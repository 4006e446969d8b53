/** The window by which other people are invited to a meeting. */
import { ask } from '#core/page/ask.ts';
import { drawInto, isTicked, setValue, show, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, chip, field, openDialog, row, select, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { firstAddress, isFullAddress } from '#core/shared/header-addresses.ts';
import { typedAddresses } from '#core/shared/typed-recipients.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';
import { _mailDirOf } from '#mail/inbox/shared/turns/threads.ts';
import { plainSubject } from '#mail/mailbox/shared/reading/languages.ts';
import { ownWordsOf } from '#mail/mailbox/shared/reading/segments.ts';
import { sendReady } from '#mail/mailbox/shared/sending.ts';
import { createActivity, updateActivity } from '../../shared/activity-routes.ts';
import { _ddExtractDateTime } from '../../shared/asked-time.ts';
import { googleStatus } from '../../shared/google.ts';
import { type InviteRequest, makeInvite } from '../../shared/invites.ts';
import { slotOf } from '../../shared/slot.ts';
import { showConflicts } from '../activities/conflicts.ts';
import { _actDateKeyLocal } from '../panel/days.ts';
import { buildInvite, type InviteGuest } from './build.ts';
import { deliver } from './deliver.ts';

export { _zvInviteFor } from './deliver.ts';

const mostGuests = 50;
const windowId = 'zvInviteWin';

interface State {
  guests: InviteGuest[];
  /** Google Calendar sends the invitation, from this account. */
  google?: { email: string } | undefined;
  /** Google Calendar is connected, and sends no invitations. */
  besideGoogle?: boolean;
  /** The app mails it, from this address. */
  mail?: { from: string } | undefined;
  busy: boolean;
  /** The meeting as it was stored by a send that went no further: the next one changes it. */
  activityId: string;
  /** The mail conversation whose question for a time this answers. */
  answers?: string | undefined;
}
let state: State = { guests: [], busy: false, activityId: '' };

const loneDialog = (): HTMLDialogElement | null => document.querySelector<HTMLDialogElement>(`#${windowId}`);

/** Whom the search found; the rows of the list count into it. */
export let _zvInvFound: InviteGuest[] = [];

const isOpen = (of: State): boolean => of === state && loneDialog() !== null;

function say(error: string): void {
  drawInto('zvInvError', html`${error}`);
}

function drawGuests(): void {
  const chips = state.guests.map(({ name, email }, at) =>
    chip({
      label: `${name ? `${name} (${email})` : email} ×`,
      press: call('_zvInviteGuestOff', at),
      more: { title: 'Take off', 'aria-pressed': undefined },
    }),
  );
  drawInto('zvInvChips', html`${chips}`);
  show('zvInvChips', chips.length > 0);
}

function drawList(): void {
  const found = _zvInvFound.map(({ name, email }, at) =>
    row({ title: html`<b class="cut">${name}</b>`, detail: email, press: call('_zvInviteGuestPick', at) }),
  );
  drawInto('zvInvList', html`${found}`);
  show('zvInvList', found.length > 0);
}

function addGuest(text: string, name = '', contactId = ''): boolean {
  const email = isFullAddress(text) ? firstAddress(text) : '';
  if (!email) return false;
  if (state.guests.some((guest) => guest.email === email)) return true;
  if (state.guests.length >= mostGuests) return false;
  state.guests.push({ email, name, contactId });
  return true;
}

/** Takes what is typed; what is no address stays in the line. */
function takeTyped(): boolean {
  const refused = typedAddresses(typed('zvInvGuest')).filter((part) => !addGuest(part));
  finder.cancel();
  _zvInvFound = [];
  setValue('zvInvGuest', refused.join(' '));
  drawGuests();
  drawList();
  return !refused.length;
}

const finder = typedSearch(
  180,
  async (q) => {
    const answer = await ask(recordSearch, { q });
    return answer.ok ? answer.results : null;
  },
  (found) => {
    if (!found) return;
    const people = found.filter(({ entityType, email = '' }) => entityType === 'contact' && isFullAddress(email));
    _zvInvFound = people.slice(0, 6).map(({ id, email = '', name, firstName, lastName }) => ({
      contactId: id,
      email,
      name: name || [firstName, lastName].filter(Boolean).join(' ') || email,
    }));
    drawList();
  },
);

export function _zvInviteGuestType(text: string): void {
  finder.cancel();
  if (text.trim().length >= 2 && !text.includes('@')) return finder.search(text.trim());
  _zvInvFound = [];
  drawList();
}

export function _zvInviteGuestPick(at: number): void {
  const found = _zvInvFound[at];
  if (!found || !addGuest(found.email, found.name, found.contactId)) return;
  _zvInvFound = [];
  setValue('zvInvGuest', '');
  drawGuests();
  drawList();
  document.getElementById('zvInvGuest')?.focus();
}

export function _zvInviteGuestOff(at: number): void {
  state.guests.splice(at, 1);
  drawGuests();
}

function drawHow(how: string, label: string): void {
  drawInto('zvInvHow', html`${how}`);
  drawInto('zvInvSend', html`${label}`);
}

const byHand = 'The invite opens in your calendar app with the guests filled in: press Send there.';

/** Says how the guests will get the invitation. */
export function _zvInviteHow(): void {
  const { google, mail, besideGoogle } = state;
  const connect = 'Google Calendar is not connected on this computer';
  if (google) {
    const account = google.email && ` (${google.email})`;
    const link = document.getElementById('zvInvMeet') && !isTicked('zvInvMeet') ? '' : ', with a Meet link,';
    return drawHow(`Google Calendar${account} emails the guests the invitation${link} and it goes on your calendar.`, 'Send invite');
  }
  if (mail) {
    const from = mail.from && ` from ${mail.from}`;
    const better = ` ${connect}: connect it in Settings, Integrations and Google sends it instead, with a Meet link.`;
    const how = `zovira emails the guests the invitation${from}, with the calendar file attached.`;
    return drawHow(besideGoogle ? how : how + better, 'Send invite');
  }
  const why = `${connect} and no mailbox is set up to send from, so zovira cannot send this itself.`;
  drawHow(`${why} ${byHand} Connect either one in Settings, Integrations.`, 'Make invite');
}

async function chooseWay(of: State): Promise<void> {
  const google = await ask(googleStatus, {});
  if (!isOpen(of)) return;
  if (google.ok && google.invites) {
    of.google = { email: google.email };
    const meet = { label: 'Add a Google Meet link', checked: true, change: call('_zvInviteHow'), more: { id: 'zvInvMeet' } };
    drawInto('zvInvMeetLine', checkbox(meet));
    return _zvInviteHow();
  }
  of.besideGoogle = google.ok && google.connected;
  _zvInviteHow();
  const mail = await ask(sendReady, {});
  if (!isOpen(of)) return;
  const isReady = 'ready' in mail && mail.ready;
  if (!isReady && !(google.ok && 'ready' in mail)) return drawHow(`What can send this could not be read. ${byHand}`, 'Make invite');
  if (!isReady) return;
  of.mail = { from: mail.from };
  _zvInviteHow();
}

interface Start {
  day: string;
  time: string;
}

/** The next full hour by the user's clock, which in some zones begins at half past another's. */
function usualStart(): Start {
  const next = new Date();
  next.setHours(next.getHours() + 1);
  return { day: _actDateKeyLocal(next), time: `${String(next.getHours()).padStart(2, '0')}:00` };
}

/** When the last mail that others wrote asks to meet; nothing where it names no day and time to come. */
function startAskedFor(msgs: readonly InboxMessage[]): Start | undefined {
  const last = msgs.findLast((message) => _mailDirOf(message) !== 'out');
  const { date, time } = _ddExtractDateTime(last?.segments?.[0]?.text || ownWordsOf(last?.body ?? ''), last?.at ?? '');
  return time && Date.parse(`${date}T${time}`) > Date.now() ? { day: date, time } : undefined;
}

function fields(subject: string, { day, time }: Start): Html[] {
  const lengths = [15, 30, 45, 60, 90, 120].map((minutes) => ({ value: String(minutes), label: `${minutes} minutes` }));
  const change = call('_zvInviteFree');
  const guest = { id: 'zvInvGuest', placeholder: 'A name or an email address', autofocus: Boolean(subject) };
  return [
    field({ label: 'Title', value: subject, more: { id: 'zvInvSubj', autofocus: !subject } }),
    field({ label: 'Day', type: 'date', value: day, change, more: { id: 'zvInvDate' } }),
    field({ label: 'Time', type: 'time', value: time, change, more: { id: 'zvInvTime' } }),
    select({ label: 'Length', value: '30', choices: lengths, change, more: { id: 'zvInvDur' } }),
    html`<p id="zvInvFree" class="num" role="status" hidden></p>`,
    field({ label: 'Guests', input: call('_zvInviteGuestTyped', element), more: guest }),
    html`<div id="zvInvList" role="status" hidden></div><div id="zvInvChips" class="row wrap" hidden></div>`,
    textArea({ label: 'Notes', more: { id: 'zvInvNotes' } }),
    html`<div id="zvInvMeetLine"></div><p id="zvInvHow" class="muted"></p><p id="zvInvError" class="late" role="alert"></p>`,
  ];
}

/** Says whether the user is free then. */
export async function _zvInviteFree(): Promise<void> {
  const line = document.getElementById('zvInvFree');
  const [day, slot] = [typed('zvInvDate'), slotOf(typed('zvInvDate'), typed('zvInvTime'), Number(typed('zvInvDur')))];
  if (line) await showConflicts(line, day, slot, state.activityId);
}

export function _zvInviteGuestTyped({ value }: HTMLInputElement): void {
  _zvInviteGuestType(value);
}

export function _zvInviteNew({
  subject = '',
  guests = [],
  start = usualStart(),
  answers,
}: { subject?: string; guests?: string[]; start?: Start | undefined; answers?: string | undefined } = {}): void {
  loneDialog()?.close();
  const own: State = { guests: [], busy: false, activityId: '', answers };
  state = own;
  _zvInvFound = [];
  const opened = openDialog({
    id: windowId,
    title: 'Invite to a meeting',
    width: 520,
    body: fields(subject, start),
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Send invite', kind: 'primary', press: call('_zvInviteSend'), more: { type: 'submit', id: 'zvInvSend' } }),
    ],
  });
  // Enter in a line presses the filled button, which may be refused: the window stays.
  opened.querySelector('form')?.addEventListener('submit', (sent) => sent.preventDefault());
  // Enter after a guest is for the guest: nothing goes out yet.
  opened.querySelector<HTMLElement>('#zvInvGuest')?.addEventListener('keydown', (press) => {
    if (press.key !== 'Enter') return;
    press.preventDefault();
    if (_zvInvFound.length && finder.answers(typed('zvInvGuest'))) _zvInviteGuestPick(0);
    else takeTyped();
  });
  for (const email of guests) addGuest(email);
  drawGuests();
  keepsTyped(opened, () => Boolean(typed('zvInvNotes') || typed('zvInvGuest') || typed('zvInvSubj') !== subject));
  void chooseWay(own);
  void _zvInviteFree();
}

/** Stores the meeting on the user's own calendar: once, however often the invitation is tried. */
async function storeMeeting(activity: Partial<Activity>): Promise<string | Refused> {
  const { activityId } = state;
  const answer = activityId
    ? await ask(updateActivity, { action: 'update', activityId, updates: activity })
    : await ask(createActivity, { action: 'create', activity });
  return answer.ok ? answer.activity.id : answer;
}

export async function _zvInviteSend(): Promise<void> {
  const own = state;
  if (own.busy) return;
  say('');
  if (!takeTyped()) return say('That is not an email address. Pick a person from the list, or type their address.');
  const form = {
    subject: typed('zvInvSubj'),
    day: typed('zvInvDate'),
    time: typed('zvInvTime'),
    duration: typed('zvInvDur'),
    notes: typed('zvInvNotes'),
  };
  const built = buildInvite(form, own.guests, new Date());
  if (built.error !== undefined) return say(built.error);
  const invite: InviteRequest = built.invite;
  if (document.getElementById('zvInvMeet') && !isTicked('zvInvMeet')) invite.meet = false;
  const isPast = Date.parse(invite.start) < Date.now();
  const line = 'The guests would be invited to a meeting that has begun already. Send it anyway?';
  if (isPast && !(await on.showConfirm('This time has passed', [line], 'Send anyway'))) return;

  own.busy = true;
  const send = document.querySelector<HTMLButtonElement>('#zvInvSend');
  if (send) Object.assign(send, { disabled: true, textContent: 'Sending...' });
  const stop = (error: string): void => {
    own.busy = false;
    if (!isOpen(own)) return void on.showToast({ kind: 'error', title: 'The invite was not sent', msg: error });
    if (send) send.disabled = false;
    _zvInviteHow();
    say(error);
  };
  const stored = await storeMeeting(built.activity);
  if (typeof stored !== 'string') return stop(stored.error);
  own.activityId = invite.activityId = stored;
  const made = await ask(makeInvite, invite);
  if (on._actState?.loaded && document.getElementById('actCalWrap')) void on.loadActivitiesPanel();
  if (!made.ok) return stop(made.error || 'The invite could not be made. The meeting is on your calendar here; nothing was sent.');
  own.busy = false;
  if (isOpen(own)) loneDialog()?.close();
  const isSent = await deliver(invite, made, own.mail);
  if (isSent && own.answers) await on._zvNeedsReplyMark(own.answers, true);
}

/** Invites everybody on a mail conversation. */
export function _inboxCreateInvite(given: string): void {
  const thread = on._inboxThreadData[on._inboxLiveHash(given)];
  if (!thread) return void on.showToast({ kind: 'error', title: 'Thread not loaded' });
  const own = on._zvMeSet();
  const people = thread.msgs.flatMap(({ from, to, cc, contactEmail }) => [from, to, cc, contactEmail].flatMap(on._inboxAddrsIn));
  const guests = [...new Set(people.map((email) => email.toLowerCase()))].filter((email) => !Object.hasOwn(own, email));
  const start = startAskedFor(thread.msgs);
  const isLastWord = _mailDirOf(thread.msgs.at(-1) ?? {}) !== 'out';
  _zvInviteNew({ subject: plainSubject(thread.title), guests, start, answers: start && isLastWord ? given : undefined });
}
