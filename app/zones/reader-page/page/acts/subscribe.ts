// Taking the zone home: mailed once, a mail whenever it changes, and a notification on this device.
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { html, type Html } from '#core/page/html.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { subscribedMark } from '../../shared/links.ts';
import { act } from '../base/act.ts';
import { send, type Answer } from '../base/api.ts';
import { busy, byId, flash, flashesPreview, say, submitOf } from '../base/controls.ts';
import { cancelButton, closeDialog, standingDialog } from '../base/dialogs.ts';
import { button, card, errorLine, form, inRow, input, noteLine, submit, type Markup } from '../base/markup.ts';
import { inBrowser, knownReader, redraw, zone } from '../base/state.ts';

let scope: 'room' | 'qa' = 'room';
/** The service's key for device push; empty where it offers none. */
let pushKey: Promise<string> | undefined;
/** What this browser gets its notifications by, as the dialog last found it. */
let onDevice: PushSubscription | null | undefined;
const subscribedMarker = subscribedMark + zone.TOKEN;
/** Set where the reader wants none here; the browser has one subscription for all zones. */
const quietMarker = `zv_room_quiet_${zone.TOKEN}`;

export function takeHomeButtons(): Html {
  const subscribe = inBrowser.get(subscribedMarker)
    ? button('✓ Subscribed', act('openSubscribe'), { id: 'subBtn', title: 'You’re subscribed to updates — click to manage' })
    : button('Subscribe', act('openSubscribe'), { id: 'subBtn', title: 'Get an email whenever this room is updated' });
  return html`${subscribe}${button('Send this to me', act('emailMe', 'room'), { id: 'emailBtn', title: 'Email this whole room to yourself' })}`;
}

export function subscribeCard(): Markup {
  return card('Get updates by email', [
    noteLine('One note when something new lands here. Nothing else.'),
    inRow(button('Subscribe', act('openSubscribe'))),
  ]);
}

export function takeHomeDialogs(): Html {
  const address = (id: string): Html =>
    input('email', 'you@company.com', { id, type: 'email', autocomplete: 'email', 'aria-label': 'Your email address' });
  const foot = (label: string): Html => html`${errorLine()}<div class="zp-row zp-end">${cancelButton()}${submit(label)}</div>`;
  const known = knownReader().email;
  const words = `We’ll email ${scope === 'qa' ? 'the questions & answers' : 'this room'} to ${known ? `${known}. Confirm or change it below.` : 'this address.'}`;
  const device = html`<label class="zp-tick" id="subPushRow" hidden data-held><input type="checkbox" id="subPush"> Also notify me on this device (browser notification when the room updates)</label>`;
  const subscribing = [
    noteLine("Get an email whenever this room is updated. We'll send a quick confirmation."),
    address('subEmail'),
    device,
    foot('Subscribe'),
  ];
  return html`${[
    standingDialog(
      'emailDialog',
      `Send ${scope === 'qa' ? 'the Q&A' : 'this room'} to your inbox`,
      form(act('confirmEmailMe'), [noteLine(words), address('emailTo'), foot('Send it')], { novalidate: true }),
    ),
    standingDialog('subDialog', 'Subscribe to this room', form(act('confirmSubscribe'), subscribing, { novalidate: true })),
  ]}`;
}

/** The address that was last proposed in a box. */
const proposed = new WeakMap<HTMLInputElement, string>();

/** Proposes the reader's address, unless another one was typed before the dialog was left. */
function openAt(box: HTMLInputElement): void {
  const own = knownReader().email || inBrowser.get('zv_room_email');
  if (!box.value || box.value === proposed.get(box)) box.value = own;
  proposed.set(box, own);
  say(box, '');
  box.closest('dialog')?.showModal();
  box.select();
}

/** Sends the address in the box, and gives it back once the service has taken it. */
async function sendAddress(
  box: HTMLInputElement,
  label: string,
  how: (email: string) => Promise<Answer<'roomSubscribe'>>,
): Promise<string | void> {
  const email = typedAddress(box.value);
  if (!isFullAddress(email)) return say(box, 'Enter a valid email address.', 'email');
  inBrowser.set('zv_room_email', email);
  const answer = await busy(submitOf(box), label, how(email));
  if (!answer.ok) return say(box, answer.needPassword ? 'This room needs a password first.' : answer.error);
  closeDialog(box);
  box.value = '';
  return email;
}

export function emailMe(wanted: string): void {
  scope = wanted === 'qa' ? 'qa' : 'room';
  if (flashesPreview(scope === 'qa' ? 'qaEmailBtn' : 'emailBtn')) return;
  redraw();
  openAt(byId('emailTo'));
}

export async function confirmEmailMe(): Promise<void> {
  const day = _zvTodayLocal();
  const sentTo = await sendAddress(byId('emailTo'), 'Sending…', (email) => send('roomEmailMe', { email, scope, day }));
  if (sentTo) flash(scope === 'qa' ? 'qaEmailBtn' : 'emailBtn', `✓ Sent to ${sentTo}`, 4000);
}

export function openSubscribe(): void {
  if (flashesPreview('subBtn', 'Preview — not saved')) return;
  openAt(byId('subEmail'));
  void _pushCheckAvailable();
}

export async function confirmSubscribe(): Promise<void> {
  const subscribe = (email: string): Promise<Answer<'roomSubscribe'>> =>
    send('roomSubscribe', { email, name: knownReader().name ?? '' }, 'Could not subscribe — try again.');
  if (!(await sendAddress(byId('subEmail'), 'Subscribing…', subscribe))) return;
  _markSubscribed();
  if (byId('subPush').checked) await _pushSubscribe();
  else if (onDevice) await leaveDevice(onDevice);
}

/** Ends what this zone sends to the device; the reader's other zones go on. */
async function leaveDevice(subscription: PushSubscription): Promise<void> {
  inBrowser.set(quietMarker, '1');
  const answer = await send('roomPushLeave', { endpoint: subscription.endpoint });
  // The service forgets a device that takes no more.
  if (!answer.ok) await subscription.unsubscribe().catch(() => false);
}

export function _markSubscribed(): void {
  inBrowser.set(subscribedMarker, '1');
  redraw();
}

/** Where this browser holds a subscription, the box says so. */
function tickAsItStands(): void {
  if (onDevice) byId('subPush').checked = !inBrowser.get(quietMarker);
}

/** The row shows once it is known how its box stands, which then changes under nobody's finger. */
export async function _pushCheckAvailable(): Promise<void> {
  if (!byId('subPushRow').hidden) return tickAsItStands();
  try {
    if (!navigator.serviceWorker || !('PushManager' in window && 'Notification' in window)) return;
    pushKey ??= send('roomPushKey', {}).then((answer) => (answer.ok && answer.enabled ? answer.key : ''));
    if (!(await pushKey)) return;
    const worker = await navigator.serviceWorker.getRegistration('/');
    onDevice = await worker?.pushManager.getSubscription();
    tickAsItStands();
    byId('subPushRow').hidden = false;
  } catch {
    // A sandboxed frame may not even ask for workers: the row stays hidden.
  }
}

export async function _pushSubscribe(): Promise<void> {
  try {
    const key = await pushKey;
    if (!key || (await Notification.requestPermission()) !== 'granted') return;
    await navigator.serviceWorker.register('/zone-sw.js', { scope: '/' });
    const { pushManager } = await navigator.serviceWorker.ready;
    onDevice = (await pushManager.getSubscription()) ?? (await pushManager.subscribe({ userVisibleOnly: true, applicationServerKey: key }));
    const { p256dh = '', auth = '' } = onDevice.toJSON().keys ?? {};
    await send('roomPushSubscribe', { sub: { endpoint: onDevice.endpoint, keys: { p256dh, auth } } });
    inBrowser.set(quietMarker, '');
  } catch {
    // The mail is the subscription; the device is an extra.
  }
}
