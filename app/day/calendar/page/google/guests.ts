/** The guests of a meeting that went out through Google Calendar. */
import { ask } from '#core/page/ask.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, field, iconButton, openDialog, row, sectionHead } from '#core/page/kit.ts';
import { typedAddresses } from '#core/shared/typed-recipients.ts';
import { changeGoogleGuests, googleGuests, type GuestsView, type Invited } from '../../shared/google.ts';
import type { Attendee } from '../../shared/meeting.ts';
import { answerOf } from './answers.ts';

interface State {
  activityId: string;
  busy: boolean;
  error: string;
  data: GuestsView | null;
  /** Whose boxes are ticked, while the list is drawn anew. */
  picked: string[];
}
let state: State = { activityId: '', busy: false, error: '', data: null, picked: [] };

const nameOf = ({ name, email }: Attendee): string => name || email;

function guestRow(guest: Attendee): Html {
  const { word, tone } = answerOf(guest.response);
  const off = iconButton({
    label: `Take ${nameOf(guest)} off`,
    icon: 'close',
    small: true,
    disabled: state.busy,
    press: call('_zvGcalGuestOff', element),
    more: { 'data-e': guest.email },
  });
  return row({ title: nameOf(guest), detail: guest.name && guest.email, figure: html`<span class="${tone}">${word}</span>`, actions: off });
}

function personRow({ contactId, email, name }: GuestsView['people'][number]): Html {
  const box = {
    type: 'checkbox',
    class: 'chk zvGcgP',
    value: email,
    checked: state.picked.includes(email),
    'data-n': name,
    'data-c': contactId,
    disabled: state.busy,
  };
  return html`<label class="tick"><input${attributes(box)} />${name}<span class="muted cut">${email}</span></label>`;
}

function draw(of: State): void {
  if (of !== state) return;
  const { data, error, busy } = of;
  const wrong = html`<p class="late" role="alert">${error}</p>`;
  if (!data) return drawInto('zvGcgBox', error ? wrong : empty({ text: 'Reading the guests…' }));
  const { subject, startsAt, link, guests, people, over } = data;
  const when = startsAt && new Date(startsAt).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });
  const add = button({ label: busy ? 'Sending...' : 'Invite', kind: 'primary', disabled: busy, press: call('_zvGcalGuestAdd') });
  drawInto(
    'zvGcgBox',
    html`<p><b>${subject}</b> <span class="muted">${when}${over && ' · already over'}</span></p>
      ${link && button({ label: 'Open in Google Calendar', icon: 'external', small: true, kind: 'quiet', press: call('_zvCalOpen', link) })}
      ${guests.length ? guests.map(guestRow) : empty({ text: 'Nobody is invited.' })}
      ${people.length > 0 && html`${sectionHead({ title: 'Others of the account' })}${people.map(personRow)}`}
      ${field({ label: 'By email', disabled: busy, more: { id: 'zvGcgEmails', placeholder: 'One or more addresses' } })}
      ${wrong}<div class="acts">${add}</div>`,
  );
}

export async function _zvGcalGuests(activityId: string): Promise<void> {
  const own: State = { activityId, busy: false, error: '', data: null, picked: [] };
  state = own;
  document.querySelector<HTMLDialogElement>('#zvGcgWin')?.close();
  openDialog({ id: 'zvGcgWin', title: 'Guests', width: 480, body: html`<div id="zvGcgBox"></div>` })
    .querySelector('form')
    ?.addEventListener('submit', (sent) => sent.preventDefault());
  draw(own);
  const answer = await ask(googleGuests, { activityId });
  if (answer.ok) own.data = answer;
  else own.error = answer.error;
  draw(own);
}

async function change(what: { add?: Invited[]; remove?: string[] }, title: string): Promise<void> {
  const own = state;
  const typedNow = typed('zvGcgEmails');
  const picked = what.add?.map(({ email }) => email) ?? [];
  Object.assign(own, { busy: true, error: '', picked });
  draw(own);
  const answer = await ask(changeGoogleGuests, { activityId: own.activityId, ...what });
  own.busy = false;
  if (answer.ok) own.data = answer;
  else own.error = answer.error || 'Google did not answer.';
  draw(own);
  const line = document.querySelector<HTMLInputElement>('#zvGcgEmails');
  if (line && own === state && (!answer.ok || what.remove)) line.value = typedNow;
  if (!answer.ok) return;
  if (answer.nothing)
    return void on.showToast({ kind: 'info', title: 'Nothing to change', msg: 'Everyone you picked is already invited.' });
  const who = [...(answer.added ?? []), ...(answer.removed ?? [])].map(nameOf);
  on.showToast({ kind: 'success', title, msg: who.join(', ') });
}

export async function _zvGcalGuestOff({ dataset }: HTMLElement): Promise<void> {
  if (!state.busy) await change({ remove: [dataset['e'] ?? ''] }, 'Taken off the invite');
}

export async function _zvGcalGuestAdd(): Promise<void> {
  if (state.busy) return;
  const ticked = [...document.querySelectorAll<HTMLInputElement>('.zvGcgP:checked')].map(({ value, dataset }) => ({
    email: value,
    name: dataset['n'] ?? '',
    contactId: dataset['c'] ?? '',
  }));
  const written = typedAddresses(typed('zvGcgEmails')).map((email) => ({ email, name: '' }));
  if (ticked.length + written.length) return change({ add: [...ticked, ...written] }, 'Invited');
  state.error = 'Tick someone, or type an email address.';
  draw(state);
}
