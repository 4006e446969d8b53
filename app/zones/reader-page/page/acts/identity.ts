// Who is reading: the chip of the top bar, and signing in by a code that comes by e-mail.
import { attributes, html, type Html } from '#core/page/html.ts';
import { AUTH } from '../base/account.ts';
import { act, element } from '../base/act.ts';
import { send } from '../base/api.ts';
import { boxOf, busy, byId, say, sayDone, submitOf, typedIn } from '../base/controls.ts';
import { cancelButton, closeDialog, standingDialog } from '../base/dialogs.ts';
import { asLink, button, errorLine, firstName, form, input, noteLine, submit, type Markup } from '../base/markup.ts';
import { _whoName, inBrowser, knownReader, redraw, verifiedName, zone } from '../base/state.ts';

export { _whoName, whoAmI } from '../base/state.ts';

export function _whoChipFill(): Markup {
  if (zone.PREVIEW || zone.PEEK) return '';
  const name = firstName(zone.VIEWER?.name || verifiedName());
  if (AUTH.user)
    return button(`You: ${name || AUTH.user.email} · sign out`, act('siSignOut'), {
      id: 'whoChip',
      title: `Signed in as ${AUTH.user.email}`,
    });
  const title = 'Sign in with your email so your views and questions carry your name on any link';
  return button(name ? `You: ${name}` : 'Sign in', act('identOpen'), { id: 'whoChip', title });
}

/** Where the code went; empty in the first step. */
let codeSentTo = '';

export function identDialog(): Html {
  const first = [
    input('name', 'Your name', { autocomplete: 'name', maxlength: 120, value: _whoName() }),
    input('email', 'you@company.com', { type: 'email', autocomplete: 'email', 'aria-label': 'Your email address' }),
  ];
  const second = input('code', '6-digit code', { inputmode: 'numeric', autocomplete: 'one-time-code' });
  const parts = html`${noteLine('We’ll email you a code, so that what you do here carries your name.')}
    <div class="zp-form"${attributes({ hidden: Boolean(codeSentTo) })}>${first}</div><div class="zp-form"${attributes({ hidden: !codeSentTo })}>${second}</div>
    ${errorLine()}<div class="zp-row zp-end">${cancelButton()}${submit(codeSentTo ? 'Verify' : 'Email me the code')}</div>`;
  return standingDialog(
    'identDialog',
    'Sign in',
    form(act(codeSentTo ? 'identVerify' : 'identSend', element), parts, { novalidate: true }),
  );
}

export function identOpen(): void {
  codeSentTo = '';
  redraw();
  const dialog = byId<HTMLDialogElement>('identDialog');
  // A code that was refused, and the word on it, are of the last time.
  const box = dialog.querySelector<HTMLInputElement>('[name="code"]')!;
  box.value = '';
  say(box, '');
  dialog.showModal();
}

export async function identSend(control: HTMLElement): Promise<void> {
  const { email, name } = typedIn(control, 'email', 'name');
  if (email.indexOf('@') < 1) return say(control, 'Enter your email address first.', 'email');
  const answer = await busy(submitOf(control), 'Sending…', send('roomIdentStart', { email, name }, 'could not send the code'));
  if (!answer.ok) return say(control, answer.error);
  codeSentTo = email;
  redraw();
  sayDone(control, `${answer.cooldown ? 'A code was already sent' : `Code sent to ${email}`} — check your inbox (and spam).`);
  boxOf(control, 'code').focus();
}

export async function identVerify(control: HTMLElement): Promise<void> {
  const code = typedIn(control, 'code').code.replace(/\D/g, '');
  if (code.length !== 6) return say(control, 'The code is 6 digits.', 'code');
  const answer = await busy(submitOf(control), 'Checking…', send('roomIdentVerify', { email: codeSentTo, code }, 'that code did not work'));
  if (!answer.ok) return say(control, answer.error);
  const { ref, name } = answer;
  inBrowser.set(`zv_ref_${zone.TOKEN}`, ref);
  inBrowser.set(`zv_ident_${zone.TOKEN}`, JSON.stringify({ ref, name }));
  inBrowser.set(`zv_identoff_${zone.TOKEN}`, '1');
  sayDone(control, `Verified — welcome, ${name || 'you'}!`);
  // The code is spent: a second press would be told that it no longer works.
  await busy(submitOf(control), '', new Promise((done) => setTimeout(done, 600)));
  if (inBrowser.lasts(`zv_ref_${zone.TOKEN}`)) return location.reload();
  // Where the browser stores nothing, the sign-in holds for this page.
  zone.REF = ref;
  closeDialog(control);
  redraw();
}

/** The name field of the comment card. */
export function identity(): Html {
  const known = knownReader().name;
  return html`${known && html`<span class="zp-note">Posting as <b>${known}</b></span>`}${input('name', 'Your name', { id: 'cName', hidden: Boolean(known), value: _whoName(), maxlength: 120 })}`;
}

/** Who is about to write, or a box in which they say so. */
export function signature(doing: string): Html {
  const name = _whoName();
  if (!name) return input('name', 'Your name', { autocomplete: 'name', maxlength: 120 });
  const isRemembered = !knownReader().name && !verifiedName();
  return html`<span class="zp-note">${doing} as <b>${name}</b> ${isRemembered && button('not you?', act('forgetName'), asLink)}</span>`;
}

export function forgetName(): void {
  inBrowser.set('zv_room_name', '');
  byId('cName').value = '';
  redraw();
}
