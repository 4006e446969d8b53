// The ways in: the first read, the password and account gates, the screens of a zone that is closed, and the builder's preview.
import { html, type Html } from '#core/page/html.ts';
import type { ReaderRefusal } from '#zones/hub/shared/operations.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { bookFromLink } from './acts/booking.ts';
import { AUTH, authLoad, authToken, refusalOf } from './base/account.ts';
import { act, element } from './base/act.ts';
import { readZone } from './base/api.ts';
import { busy, byId, say, sayDone, submitOf, typedIn } from './base/controls.ts';
import { keepLive, liveUpdate } from './base/live.ts';
import {
  asLink,
  button,
  chip,
  errorLine,
  escHref,
  form,
  inRow,
  input,
  mailAddress,
  noteLine,
  submit,
  type Content,
} from './base/markup.ts';
import { holdPayload, inTab, redraw, zone } from './base/state.ts';
import { openAddressedHome } from './homes/homes.ts';
import { openAddressedPage } from './navigation.ts';

type Refusal = Partial<ReaderRefusal>;

function refuse(refusal: Refusal): void {
  zone.refusal = refusal;
  redraw();
}

export async function boot(): Promise<void> {
  if (!zone.TOKEN) return refuse({ gone: true });
  const answer = await readZone();
  if (!answer.ok) return answer.needSignIn ? signInGate(answer) : refuse(answer);
  if (zone.PW) inTab.set(`zv_pw_${zone.TOKEN}`, zone.PW);
  zone.refusal = undefined;
  zone.LIVESIG = '';
  // Whoever came in by their account, or was invited after signing in by a code, learns their reference from their own entry.
  const [ref, another] = Object.keys(answer.payload?.viewers ?? {});
  if (ref && !another) zone.REF = ref;
  liveUpdate(answer);
  openAddressedPage();
  openAddressedHome();
  void bookFromLink();
  void keepLive();
}

export async function unlock(): Promise<void> {
  const box = byId('gatePw');
  // Phones set a blank behind what they complete or paste; no zone's password begins or ends with one.
  zone.PW = box.value.trim();
  say(box, '');
  await busy(submitOf(box), '', boot());
  if (zone.refusal?.needPassword) say(byId('gatePw'), 'That password didn’t work.');
}

/** Why the sign-in library could not be loaded. */
let signInFailure = '';

export async function signInGate(answer: Refusal): Promise<void> {
  AUTH.need = true;
  await authLoad().catch((failure: unknown) => (signInFailure = refusalOf(failure)));
  if (AUTH.user?.emailVerified === false) await AUTH.user.reload().catch(() => {});
  if (AUTH.user?.emailVerified && !AUTH.token && !answer.notOnRoom && (await authToken(true))) return boot();
  refuse(answer);
}

export async function siSignIn(control: HTMLElement, how: 'enter' | 'create' | 'reset'): Promise<void> {
  const { email } = typedIn(control, 'email');
  const password = byId('siPw').value;
  if (!email.includes('@')) return say(control, 'Enter your email address first.', 'email');
  try {
    const accounts = await authLoad();
    if (how === 'reset')
      return await accounts.sendPasswordResetEmail(email).then(() => sayDone(control, `A link is on its way to ${email}.`));
    const { user } = await accounts[how === 'create' ? 'createUserWithEmailAndPassword' : 'signInWithEmailAndPassword'](email, password);
    AUTH.user = user;
    if (!user.emailVerified) await user.sendEmailVerification();
    await signInGate({ needSignIn: true });
  } catch (failure) {
    say(control, refusalOf(failure));
  }
}

export async function siSignOut(): Promise<void> {
  await (await authLoad()).signOut();
  location.reload();
}

function screen(title: string, words: string, more?: Content, badge?: string): Html {
  return html`<main class="zp-screen">${badge && chip(badge, 'soon')}<h1>${title}</h1>${noteLine(words)}${more}</main>`;
}

export function renderSignIn({ notOnRoom, error = '' }: Refusal): Html {
  if (signInFailure) return screen('Sign in', signInFailure);
  const { user } = AUTH;
  const another = button('Use another account', act('siSignOut'));
  if (notOnRoom)
    return screen('This room is for other people', `${user?.email} is not on this room. Ask the person who shared it to add you.`, another);
  if (user) {
    const words = user.emailVerified ? error : `Open the link that we sent to ${user.email}, then continue here.`;
    return screen('Sign in', words, inRow(button('Continue', act('boot')), another));
  }
  const parts = [
    input('email', 'you@company.com', { type: 'email', autocomplete: 'email' }),
    input('password', 'Password', { id: 'siPw', type: 'password', autocomplete: 'current-password' }),
    submit('Sign in'),
    inRow(
      button('Create an account', act('siSignIn', element, 'create'), asLink),
      button('Forgot the password?', act('siSignIn', element, 'reset'), asLink),
    ),
    errorLine(),
  ];
  return screen(
    'Sign in',
    'Use the address that this room was shared with.',
    form(act('siSignIn', element, 'enter'), parts, { id: 'siForm' }),
  );
}

export function showExpired({ title, sharedBy = {} }: Refusal): Html {
  const whom = sharedBy.name || sharedBy.company || 'the person who shared it';
  const address = sharedBy.email && mailAddress(sharedBy.email, `${title || 'Shared room'} — refreshed link?`);
  const write = address && html`<a class="zp-button zp-main" href="${escHref(address)}">Email them</a>`;
  return screen(
    `${title || 'This room'} has expired`,
    `This shared room is no longer available. Reach out to ${whom} for an up-to-date link.`,
    write,
    'Expired',
  );
}

/** What stands in the place of a zone that does not show. */
export function closedScreen(refusal: Refusal & { _status?: number }): Html {
  if (refusal.needSignIn) return renderSignIn(refusal);
  if (refusal.expired) return showExpired(refusal);
  if (refusal.needPassword) {
    const box = input('password', 'Password', { id: 'gatePw', type: 'password', autocomplete: 'current-password', autofocus: true });
    return screen('This room is protected', 'Enter the password you were given.', form(act('unlock'), [box, submit('Open'), errorLine()]));
  }
  if (refusal.gone || refusal._status === 404)
    return screen("This room isn't available", 'The link may have been unpublished. Ask the person who shared it for a fresh one.');
  return screen('The room did not open', refusal.error ?? '', button('Try again', act('boot')));
}

export function showPreview(payload: ZonePayload): void {
  try {
    holdPayload(payload);
    zone.TASKSTATE = {};
    redraw();
  } catch (failure) {
    console.error('[room] preview render failed:', failure);
  }
}

export function previewBoot(): void {
  const builder = parent === window ? (opener as Window | null) : parent;
  let shown = '';
  addEventListener('message', ({ source, data }: MessageEvent<{ type?: string; payload?: ZonePayload } | null>) => {
    if (source !== builder || data?.type !== 'zv-room-preview') return;
    const text = JSON.stringify(data.payload ?? {});
    if (text === shown) return;
    shown = text;
    showPreview(data.payload ?? {});
  });
  const editBlock = (click: MouseEvent): void => {
    const heading = click.target instanceof Element ? click.target.closest('.zp-card > h3') : null;
    if (!heading) return;
    click.stopPropagation();
    // Two blocks may share a title.
    const { key: id, blockTitle } = heading.parentElement!.dataset;
    builder?.postMessage({ type: 'zv-room-edit', title: (blockTitle || heading.textContent).trim(), id }, '*');
  };
  addEventListener('click', editBlock, { capture: true });
  document.body.classList.add('zp-preview');
  builder?.postMessage({ type: 'zv-room-preview-ready' }, '*');
}
