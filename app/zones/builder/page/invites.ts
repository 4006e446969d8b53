// What goes by mail to a published zone's readers: their invites, and word of what is new.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, checkbox, field, openDialog, row, textArea } from '#core/page/kit.ts';
import { _zvAskP, keepsTyped } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { zoneUsage, type Usage } from '#zones/desk/shared/routes.ts';
import { plainAddress } from '#zones/mails/shared/digest.ts';
import { correctReader, inviteByAddress, sendInvites, sendUpdate, type Undelivered } from '#zones/mails/shared/invite-routes.ts';
import { showAddress } from './people.ts';
import { _roomBlocks, _roomState, boxes, byId, tell, writeLine } from './state.ts';

export interface Invited {
  ref: string;
  name: string;
  email: string;
  /** Empty when no invite stands. */
  invitedAt: string;
  /** Why they get no mail that goes to several. */
  noMail?: string | undefined;
}
export interface UpdateStart {
  headline?: string;
  message?: string;
  /** The label of a document that is new in the zone. */
  docLabel?: string;
  /** Whether the box that posts the line and publishes is ticked. */
  post?: boolean;
}

const longestLine = 400;
const people = (count: number): string => counted(count, 'person', 'people');

/** Where it stands in for the id, the builder's own zone is meant. */
async function readersFor(id = ''): Promise<{ id: string; rows: Invited[]; usage: Usage } | undefined> {
  const zone = id || _roomState?.roomId || _roomState?.pf.room?.id || '';
  const usage = zone ? await ask(zoneUsage, { id: zone }) : { ok: false as const, error: 'Publish the zone first.' };
  if (usage.ok && usage.live)
    return {
      id: zone,
      usage,
      rows: usage.readers
        .filter(({ email, own }) => email && !own)
        .map(({ ref, name, email, invitedAt, noMail }) => ({ ref, name, email, invitedAt, noMail })),
    };
  tell('error', 'Nobody to write to', usage.ok ? 'The zone is not published, so its links lead nowhere.' : usage.error);
  return undefined;
}

/** Opens a dialog of this id in the place of an earlier one. */
function showDialog(id: string, title: string, body: Html, actions: Html): HTMLDialogElement {
  byId<HTMLDialogElement>(id)?.close();
  return openDialog({
    id,
    title,
    width: 560,
    body,
    actions: html`${button({ label: 'Close', press: call('_dialogClose', element) })}${actions}`,
  });
}

const closeDialog = (id: string): unknown => byId<HTMLDialogElement>(id)?.close();
const ticked = (name: string, rows: Invited[]): Invited[] =>
  [...document.querySelectorAll<HTMLInputElement>(`.${name}:checked`)].flatMap(({ dataset }) => rows[Number(dataset['i'])] ?? []);

// Invites.

export let _roomInvState: { id: string; rows: Invited[] } = { id: '', rows: [] };

function invitedRow({ name, email, invitedAt, noMail }: Invited, at: number): Html {
  const box = html`<input type="checkbox" class="chk zinvPick" data-i="${at}" aria-label="Invite ${name}" ${!invitedAt && !noMail && 'checked'} />`;
  return row({
    mark: html`${box}${avatar({ name })}`,
    title: name,
    detail: html`<span id="zinvEm${at}">${email}</span>${phrase(' · invited ', nearDay(invitedAt))}${phrase(' · ', noMail)}`,
    actions: html`${invitedAt && button({ label: '✉ Resend', small: true, press: call('_roomInviteResend', at, element) })}
      ${button({ label: '✎ Fix address', small: true, press: call('_roomInviteFixEmail', at, element) })}`,
  });
}

/** Whom an offer after a publish has named already. */
const offered = new Set<string>();

/** Lists a zone's readers to invite. After a publish it is offered for those alone whom no earlier offer has named. */
export async function _roomInvitesOffer(id: string = '', afterPublish: boolean = false): Promise<void> {
  const found = await readersFor(id);
  if (!found) return;
  const fresh = found.rows.filter(({ ref, invitedAt }) => !invitedAt && !offered.has(ref));
  for (const { ref } of fresh) offered.add(ref);
  if (afterPublish && !fresh.length) return;
  _roomInvState = found;
  const body = found.rows.length
    ? html`<p class="hint">Each gets their own link by email.${phrase(' ', found.usage.passwordSet && 'Its first browser gets in without the page’s password; any other one is asked for it, so send that separately.')}</p>${found.rows.map(invitedRow)}`
    : html`<p class="muted">Nobody on this zone has an email address. Tick people under “Their people”, and publish.</p>`;
  const send = button({ label: 'Send invites', kind: 'primary', disabled: !found.rows.length, press: call('_roomInvitesSend', element) });
  showDialog('roomInvitesModal', `Invite them to ${found.usage.title}`, body, send);
}

/** Who takes no mail is no failure. */
function heldIn(errors: readonly Undelivered[]): string {
  const held = errors.filter((one) => one.held);
  return held.length ? `${held.length} held back - ${held[0]?.error}` : '';
}

export async function _roomInvitesSend(pressed: HTMLButtonElement): Promise<void> {
  const refs = ticked('zinvPick', _roomInvState.rows).map(({ ref }) => ref);
  if (!refs.length) return tell('error', 'Tick at least one person');
  const done = atWork(pressed, 'Sending…');
  const answer = await ask(sendInvites, { id: _roomInvState.id, refs });
  done();
  if (!answer.ok) return tell('error', answer.error || 'Invite send failed');
  const { sent, skipped, failed, errors } = answer;
  const parts = [
    counted(sent, 'invite') + ' sent',
    skipped.length > 0 && `${skipped.length} skipped`,
    failed > 0 && `${failed} FAILED - ${errors.find(({ held }) => !held)?.error}`,
    heldIn(errors),
  ];
  tell(failed ? 'warn' : 'success', 'Zone invites', parts.filter(Boolean).join(', '));
  // Where nobody could be reached, the same press sends them later.
  if (sent || !failed) closeDialog('roomInvitesModal');
}

export async function _roomInviteResend(at: number, pressed?: HTMLButtonElement): Promise<boolean> {
  const reader = _roomInvState.rows[at];
  if (!reader?.ref) return false;
  const done = atWork(pressed, 'Sending…');
  const answer = await ask(sendInvites, { id: _roomInvState.id, refs: [reader.ref], resend: true });
  const error = answer.ok ? answer.failed > 0 && (answer.errors[0]?.error ?? 'send failed') : answer.error || 'send failed';
  if (error) {
    done();
    tell('error', 'Could not resend', error);
    return false;
  }
  if (pressed) Object.assign(pressed, { textContent: '✓ Sent', className: 'btn small ok' });
  // They have it now, and would be counted as skipped by “Send invites”.
  const box = document.querySelector<HTMLInputElement>(`.zinvPick[data-i="${at}"]`);
  if (box) box.checked = false;
  tell('success', 'Invite resent', `Sent again to ${reader.email}.`);
  return true;
}

export async function _roomInviteFixEmail(at: number, pressed: HTMLButtonElement): Promise<void> {
  const reader = _roomInvState.rows[at];
  if (!reader?.ref) return;
  const typed = await _zvAskP(`New email address for ${reader.name || 'this person'}:`, reader.email, { type: 'email' });
  const email = typed?.trim().toLowerCase();
  if (!email || email === reader.email.toLowerCase()) return;
  const done = atWork(pressed, 'Saving…');
  const answer = await ask(correctReader, { id: _roomInvState.id, ref: reader.ref, email });
  done();
  if (!answer.ok) return tell('error', 'Could not update the address', answer.error || 'could not save');
  showAddress(reader.email, answer.email);
  Object.assign(reader, { email: answer.email, invitedAt: '' });
  byId<HTMLElement>(`zinvEm${at}`)?.replaceChildren(answer.email);
  tell('success', 'Address updated', `${answer.email} — no republish needed; their link is unchanged.`);
  if (await _roomInviteResend(at)) tell('success', 'Invite sent', `Delivered to ${answer.email}.`);
}

/** Invites those whose envelope is ticked among the builder's people. */
export async function _roomInviteSend(pressed: HTMLButtonElement): Promise<void> {
  const recipients = boxes('.roomInvC:checked').map(({ value, dataset }) => ({ email: value, name: dataset['name'] ?? '' }));
  if (!recipients.length) return tell('error', 'Invite', 'Pick at least one recipient.');
  const done = atWork(pressed, 'Sending…');
  const id = _roomState.roomId || (_roomState.pf.room?.id ?? '');
  const [noteBox, note] = [byId('roomInvNote'), byId('roomInvNote')?.value ?? ''];
  const answer = await ask(inviteByAddress, { id, recipients, note });
  done();
  if (!answer.ok) return tell('error', 'Invite', answer.error || 'send failed');
  const failed = answer.results.filter(({ ok }) => !ok).map(({ email }) => email);
  // Who has it now would get it again with the next one's.
  const reached = new Set(answer.results.flatMap(({ ok, email }) => (ok ? email : [])));
  for (const box of boxes('.roomInvC:checked')) if (reached.has(plainAddress(box.value))) box.checked = false;
  on._rbPeopleCounts();
  // It has gone out; left there, it would be offered as unsaved work.
  if (noteBox?.value === note && !failed.length) noteBox.value = '';
  on._rbDraftTouch();
  tell(
    failed.length ? 'error' : 'success',
    'Invites',
    `${answer.sent} sent${phrase(' · failed: ', failed.join(', ')) || ' — you’re CC’d on each.'}`,
  );
}

// Updates.

export let _roomUpdState: { id: string; canPublish: boolean } = { id: '', canPublish: false };
let updateRows: Invited[] = [];
/** The line that this form has put on the zone, so that a second try writes it anew in its place. */
let postedLine = '';
let publishedLine = '';

export function _roomUpdatePicked(): Invited[] {
  return ticked('zupdPick', updateRows);
}

const typed = (id: string): string => byId(id)?.value.trim() ?? '';
const status = (text: string, tone?: 'late'): void => writeLine('zupdMsgLine', text, tone);

export function _roomUpdateCount(): void {
  const [count, hasText] = [_roomUpdatePicked().length, Boolean(typed('zupdHead') || typed('zupdMsg'))];
  const send = byId<HTMLButtonElement>('zupdSendBtn');
  if (send) send.disabled = !count || !hasText;
  status(
    !hasText
      ? 'Add a headline or a message — there is nothing to tell them otherwise.'
      : count
        ? `Goes to ${people(count)}`
        : 'Tick at least one person.',
  );
}

/** Writes to a zone's readers; without an id, to those of the builder's own zone. */
export async function _roomUpdateOffer(id: string = '', pressed?: HTMLButtonElement, start: UpdateStart = {}): Promise<void> {
  const done = atWork(pressed, 'Opening…');
  const found = await readersFor(id);
  done();
  if (!found) return;
  const { headline, message, docLabel, post = Boolean(docLabel) } = start;
  const canPublish = byId('rbLeft') !== null && _roomState?.pf.room?.id === found.id;
  _roomUpdState = { id: found.id, canPublish };
  [updateRows, postedLine, publishedLine] = [found.rows, '', ''];
  const tick = ({ name, email, noMail }: Invited, at: number): Html =>
    checkbox({
      label: name + phrase(' · ', noMail),
      checked: !noMail,
      change: call('_roomUpdateCount'),
      more: { class: 'chk zupdPick', 'data-i': at, title: email },
    });
  const box = (id: string, value?: string) => ({ value, input: call('_roomUpdateCount'), more: { id } });
  const body = html`${field({ label: 'Headline', ...box('zupdHead', headline) })}
    ${textArea({ label: 'Message', over: true, rows: 5, ...box('zupdMsg', message) })}
    ${field({ label: 'New document', ...box('zupdDoc', docLabel), hint: 'The name of a document that is new in the zone, if there is one.' })}
    ${canPublish && checkbox({ label: 'Also post it on the zone, and publish the zone first', checked: post, more: { id: 'zupdPost' } })}
    <div class="rb-choices"><b>To</b>${found.rows.map(tick)}</div><p id="zupdMsgLine" role="status"></p>`;
  const send = button({ label: 'Send update', kind: 'primary', press: call('_roomUpdateSend', element), more: { id: 'zupdSendBtn' } });
  const dialog = showDialog('roomUpdateModal', `Tell them what is new in ${found.usage.title}`, body, send);
  keepsTyped(dialog, () => typed('zupdHead') !== (headline ?? '') || typed('zupdMsg') !== (message ?? ''));
  _roomUpdateCount();
}

/** Puts a dated line on top of the zone's updates, or changes the one that this form has put there. */
export function _roomUpdatePost(headline: string, message: string): boolean {
  const shown = (): (typeof _roomBlocks)[number] | undefined => _roomBlocks.find(({ kind, hidden }) => kind === 'updates' && !hidden);
  if (!shown()) on._rbAdd('updates');
  const block = shown();
  if (!block) return false;
  const rows = (block.rows ??= []);
  const label = `${_zvTodayLocal()} · ${[headline, message].filter(Boolean).join(' — ').slice(0, longestLine)}`;
  const before = postedLine ? rows.find((one) => one.label === postedLine) : undefined;
  if (before) before.label = label;
  else rows.unshift({ label });
  postedLine = label;
  on._rbRender();
  return true;
}

/** The mail leads to the page as it was last published: where that fails, nothing is sent. */
async function postFirst(headline: string, message: string): Promise<string> {
  if (!_roomUpdState.canPublish || !byId('zupdPost')?.checked) return '';
  status('Posting to the zone and republishing…');
  if (!_roomUpdatePost(headline, message)) return 'Not sent: the line could not be put on the zone.';
  if (postedLine === publishedLine) return '';
  if (!(await on._roomPublish(undefined, { quiet: true, told: _roomUpdatePicked().map(({ email }) => email) })))
    return 'Not sent: the zone could not be published, so its page does not show this yet. Try again, or untick the post.';
  publishedLine = postedLine;
  return '';
}

export async function _roomUpdateSend(pressed: HTMLButtonElement): Promise<void> {
  const refs = _roomUpdatePicked().map(({ ref }) => ref);
  const [headline, message, docLabel] = [typed('zupdHead'), typed('zupdMsg'), typed('zupdDoc')];
  if (!_roomUpdState.id || !refs.length) return;
  const done = atWork(pressed, 'Sending…');
  const problem = await postFirst(headline, message);
  if (!problem) status('Sending…');
  const answer = problem ? undefined : await ask(sendUpdate, { id: _roomUpdState.id, refs, headline, message, docLabel });
  done();
  if (!answer?.ok) return status(problem || (answer?.error ?? '') || 'Could not send', 'late');
  const { sent, failed, errors } = answer;
  // What was written to nobody yet stays, to be sent again.
  if (failed && !sent) return status(`Not sent: ${errors.find(({ held }) => !held)?.error}`, 'late');
  closeDialog('roomUpdateModal');
  if (!errors.length) return tell('success', `Update sent to ${people(sent)}`, headline);
  const nameOf = (ref: string): string => updateRows.find((one) => one.ref === ref)?.name || ref;
  const reasons = errors.map(({ email, ref, error }) => `${email || nameOf(ref)}: ${error}`).join('; ');
  const title = [`${sent} sent`, failed > 0 && `${failed} failed`, heldIn(errors)].filter(Boolean).join(', ');
  tell('warn', title, reasons.slice(0, 200));
}
