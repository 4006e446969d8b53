/** Tells on the desktop of packages, bills and appointments while the personal side is in use. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { iconButton } from '#core/page/kit.ts';
import { keep, kept } from '#core/page/kept.ts';
import { showToast } from '#core/page/toast.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { lifeNotices } from '../../shared/commerce.ts';

const storedUnder = 'zovira_notifs';
const toldUnder = 'zovira_notifs_told';
const everyMs = 30 * 60_000;

/** Off until the user switches it on. */
export function _ntfEnabled(): boolean {
  return kept(storedUnder) === '1';
}

const hint = (isOn: boolean): string => (isOn ? 'Notifications on — packages, bills due, appointments' : 'Notifications off');

export function noticeButton(): Html {
  const isOn = _ntfEnabled();
  return iconButton({
    label: hint(isOn),
    icon: 'bell',
    small: true,
    on: isOn,
    press: call('_ntfToggle', element),
    more: { id: 'ntfToggle' },
  });
}

export async function _ntfToggle(pressed: Element): Promise<void> {
  const isOn = !_ntfEnabled();
  keep(storedUnder, isOn ? '1' : '0');
  if (isOn && 'Notification' in window && Notification.permission === 'default') await Notification.requestPermission();
  pressed.outerHTML = noticeButton().text;
  const msg = 'Packages out for delivery, bills due, and appointments.';
  showToast(isOn ? { kind: 'success', title: 'Notifications on', msg } : { kind: 'info', title: 'Notifications off' });
  if (isOn) setTimeout(() => void on._ntfCheck(), 1200);
}

/** Shows what is new since the last check; each thing once a day, in whichever window looks first. */
export async function _ntfCheck(): Promise<void> {
  if (!_ntfEnabled() || !('Notification' in window) || Notification.permission !== 'granted') return;
  const answer = await ask(lifeNotices, {});
  if (!answer.ok) return;
  const today = _zvTodayLocal();
  const [day, ...ids] = (kept(toldUnder) ?? '').split('\n');
  const told = new Set(day === today ? ids : []);
  const fresh = answer.notices.filter(({ id }) => !told.has(id));
  localStorage.setItem(toldUnder, [today, ...told, ...fresh.map(({ id }) => id)].join('\n'));
  for (const { id, kind, title, detail } of fresh) {
    const notice = new Notification(title, { body: detail, tag: id });
    notice.addEventListener('click', () => {
      window.focus();
      void on.goPanel(kind === 'appointment' ? 'activities' : 'bills');
    });
  }
}

export function watchNotices(): void {
  setInterval(() => void on._ntfCheck(), everyMs);
  setTimeout(() => void on._ntfCheck(), 60_000);
}
