/** The line over the chat box of the home page is lit for the same news as the app's mark. */
import { on } from '#core/page/handlers.ts';

interface Lit {
  color: string;
  count: number;
  words: string;
}

/** News from outside, which the chat lists when it opens; new shares come before it. */
function hasNews(): boolean {
  const { zone = 0, event = 0, lead = 0 } = on._ZV_CHAT.kinds;
  return !on._shareGreen && zone + event + lead > 0;
}

/** Opens what the line tells of. */
export async function _zvsHelloGo(): Promise<void> {
  if (hasNews()) on._zvChatOpen();
  else await on._heroLogoClick();
}

/** The first that applies. */
function signal(): Lit | undefined {
  const { zone = 0, event = 0, lead = 0 } = on._ZV_CHAT.kinds;
  const chats = on._chatUnreadRoomCount?.() ?? 0;
  const mails = on._mailCount || 1;
  const version = on._shareUpdateVersion && ` (${on._shareUpdateVersion})`;
  if (on._shareGreen) return { color: '#06b6d4', count: on._shareCount, words: 'New shared items — click to view' };
  if (zone > 0) return { color: on._zvNotifyColor('zone'), count: zone, words: `Zone activity (${zone}) — click to see what happened` };
  if (event > 0) return { color: on._zvNotifyColor('event'), count: event, words: `Event activity (${event}) — click to see who` };
  if (lead > 0) return { color: on._zvNotifyColor('lead'), count: lead, words: `New lead${lead > 1 ? `s (${lead})` : ''} — click to see` };
  if (chats > 0) return { color: '#f59e0b', count: chats, words: `New chat message${chats > 1 ? 's' : ''} — click to open` };
  if (on._mailNew) return { color: '#eab308', count: mails, words: `New email (${mails}) — click to open` };
  return on._shareRed ? { color: '#dc2626', count: 0, words: `Update available${version}` } : undefined;
}

export function paintHello(): void {
  const line = document.getElementById('zvsHello');
  if (!line) return;
  const lit = signal();
  line.classList.toggle('zvf-n', lit !== undefined);
  line.title = lit?.words ?? 'zovira';
  line.style.setProperty('--zv-nc', lit?.color ?? '');
  line.dataset['zvf'] = !lit?.count ? '' : lit.count > 99 ? '99+' : String(lit.count);
}
