/** The window in which an invitation is answered. */
import { ask } from '#core/page/ask.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, field, openDialog, select } from '#core/page/kit.ts';
import { type Answer, answerInvite, answerWords, type InviteState, inviteState } from '../../shared/invites.ts';
import { answeredAnew } from './accepted.ts';

interface State {
  id: string;
  busy: Answer | '';
  err: string;
  data: InviteState | null;
  /** The answer could not go through Google, and nobody is known to mail it to. */
  mustName?: boolean;
}
let state: State = { id: '', busy: '', err: '', data: null };

const verbs: Record<Answer, [label: string, tone: string]> = {
  accept: ['Accept', 'yes'],
  tentative: ['Tentative', 'maybe'],
  decline: ['Decline', 'no'],
};
const throughWords = (via = ''): string => (via === 'google' ? 'through Google' : 'by email');

function howLine({ can, why, google, canMail, fromOther, invitedAs, sendFrom }: InviteState): string {
  if (!can) return why;
  const way = google
    ? `Your answer goes through Google Calendar when the invite is on it${canMail ? '; otherwise by email' : ''}.`
    : 'Your answer goes to the organizer as a calendar reply by email.';
  const other = `You were invited as ${invitedAs}, and your mail goes out from ${sendFrom}: a calendar may not count a reply from a different address, so check the invite shows your answer.`;
  return canMail && fromOther ? `${way} ${other}` : way;
}

/** An invitation of somebody else, such as a boss whose mail the user reads, can't be answered in their name. */
function whoseLine({ can, onInvite, guests, invitedAs }: InviteState): string {
  const named = guests.slice(0, 2).map(({ name, email }) => name || email);
  const more = guests.length > 2 ? ` and ${guests.length - 2} more` : '';
  return can && !onInvite && guests.length
    ? `The invite names ${named.join(', ')}${more}, not ${invitedAs}: the organizer gets your own answer, not theirs.`
    : '';
}

/** Only a mailbox or Google Calendar is missing. */
const isUnconnected = ({ can, fromInvite, mineOrganizer, invitedAs }: InviteState): boolean =>
  !can && fromInvite && !mineOrganizer && invitedAs !== '';

function organizerFields({ guests }: InviteState): Html {
  const people = guests.map(({ email, name }) => ({ value: email, label: name ? `${name} · ${email}` : email }));
  return html`${select({ label: 'Who sent it?', choices: [{ value: '', label: 'Choose the organizer' }, ...people], more: { id: 'zvRsvpOrg' } })}
    ${field({ label: 'Their email', type: 'email', bare: true, more: { id: 'zvRsvpOrgT', placeholder: 'or type their email' } })}`;
}

function answerButton(given: Answer, { busy, data }: State): Html {
  const [label, tone] = verbs[given];
  const isKept = data?.answer === given;
  const own = { type: 'button', class: `btn rsvp ${tone}${isKept ? ' on' : ''}`, 'aria-pressed': String(isKept), disabled: Boolean(busy) };
  return html`<button${attributes({ ...own, onclick: call('_zvRsvpGo', given) })}>${busy === given ? 'Sending...' : label}</button>`;
}

function content(of: State): Html {
  const { err, data, mustName } = of;
  const wrong = err && html`<p class="late" role="alert">${err}</p>`;
  if (!data) return wrong || html`<p class="muted">Reading the invite...</p>`;
  const { subject, organizer, over, dates, answer: given, via, can, google } = data;
  const from = organizer ? `From ${organizer}` : 'The sender of this invite was not kept';
  const sent = via && html`<span class="muted"> · sent ${throughWords(via)}</span>`;
  const whose = whoseLine(data);
  const buttons = (['accept', 'tentative', 'decline'] as const).map((one) => answerButton(one, of));
  return html`${wrong}<p><b>${subject}</b></p>
    <p class="muted">${from}${over && ' · already over'}</p>
    ${given && html`<p>Your answer: <b>${answerWords[given]}</b>${sent}</p>`}
    ${!organizer && can && (!google || mustName) && organizerFields(data)}
    ${can && dates > 1 && html`<p>Your answer is for all ${dates} dates.</p>`}
    <p class="muted">${howLine(data)}</p>
    ${whose && html`<p>${whose}</p>`}
    ${isUnconnected(data) && html`<div class="acts">${button({ label: 'Open the settings', kind: 'primary', press: call('_zvRsvpSettings') })}</div>`}
    ${can && html`<div class="acts">${buttons}</div>`}`;
}

function draw(of: State): void {
  if (of !== state) return;
  const [chosen, written] = [typed('zvRsvpOrg'), typed('zvRsvpOrgT')];
  drawInto('zvRsvpBox', content(of));
  // Whoever was named stays so while the answer is on its way, and after a refusal.
  for (const [id, value] of [
    ['zvRsvpOrg', chosen],
    ['zvRsvpOrgT', written],
  ] as const) {
    const control = document.getElementById(id) as HTMLInputElement | null;
    if (control && value) control.value = value;
  }
}

export async function _zvRsvpOpen(id: string): Promise<void> {
  const own: State = { id, busy: '', err: '', data: null };
  state = own;
  document.querySelector<HTMLDialogElement>('#zvRsvpWin')?.close();
  openDialog({ id: 'zvRsvpWin', title: 'Answer invite', width: 460, body: html`<div id="zvRsvpBox"></div>` })
    .querySelector('form')
    ?.addEventListener('submit', (sent) => sent.preventDefault());
  draw(own);
  const answer = await ask(inviteState, { activityId: id });
  if (answer.ok) own.data = answer;
  else own.err = answer.error || 'The invite could not be read.';
  draw(own);
}

/** Leads to where mail and Google Calendar are connected. */
export async function _zvRsvpSettings(): Promise<void> {
  document.querySelector<HTMLDialogElement>('#zvRsvpWin')?.close();
  await on._handleCmdNavigation({ page: 'config', tab: 'integrations' });
}

export async function _zvRsvpGo(given: Answer): Promise<void> {
  const own = state;
  const { data, id, busy } = own;
  if (!data || busy) return;
  const isAsked = document.getElementById('zvRsvpOrg') !== null;
  const organizer = isAsked ? typed('zvRsvpOrgT') || typed('zvRsvpOrg') : '';
  if (isAsked && !organizer) {
    own.err = 'Choose who sent the invite, or type their email.';
    return draw(own);
  }
  Object.assign(own, { busy: given, err: '' });
  draw(own);
  const answer = await ask(answerInvite, { activityId: id, answer: given, organizer });
  own.busy = '';
  if (answer.ok && 'answer' in answer) {
    Object.assign(data, { answer: given, via: answer.via ?? '', ...(organizer && { organizer: organizer.toLowerCase() }) });
    const title = `${answerWords[given]} ${throughWords(answer.via)}`;
    const check = `Sent from ${answer.sendFrom}, invited as ${answer.invitedAs}. Check the invite shows your answer.`;
    on.showToast({ kind: answer.fromOther ? 'warning' : 'success', title, msg: answer.fromOther ? check : 'The organizer has been told.' });
  } else {
    own.err = answer.error || 'The answer could not be sent.';
    if ('needOrganizer' in answer && answer.needOrganizer) {
      own.mustName = true;
      data.organizer = '';
    }
  }
  draw(own);
  if (answer.ok) answeredAnew(id);
}
