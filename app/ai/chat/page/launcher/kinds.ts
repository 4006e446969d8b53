import { on } from '#core/page/handlers.ts';

/** A kind of news that waits. */
export interface Waiting {
  k: string;
  color: string;
  label: string;
  n: number;
}

const kinds: Record<string, { color: string; label: string }> = {
  zone: { color: '#9333ea', label: 'Zone activity' },
  event: { color: '#ec4899', label: 'Event activity' },
  lead: { color: '#f97316', label: 'New lead' },
  msg: { color: '#3b82f6', label: 'New message' },
  reply: { color: '#06b6d4', label: 'Update' },
};
const urgency = ['zone', 'event', 'lead', 'reply'];

export function _zvNotifyColor(kind: string): string {
  return (kinds[kind] ?? kinds['reply'])?.color ?? '';
}

export function waitingKind(k: string, n: number): Waiting {
  return { k, n, color: _zvNotifyColor(k), label: kinds[k]?.label ?? '' };
}

/** The kind that leads when several wait. */
export function _zvNotifyTop(): Waiting | null {
  const counted = on._ZV_CHAT.kinds;
  const top = urgency.find((kind) => (counted[kind] ?? 0) > 0);
  return top ? waitingKind(top, counted[top] ?? 0) : null;
}

/** Lights the product's mark in the footer in the colour of what waits longest for the user. */
export function _footerLogoSignal(): void {
  const { msgUnread } = on._ZV_CHAT;
  const top = _zvNotifyTop();
  const shares = on._shareGreen ? { color: _zvNotifyColor('reply'), label: 'New shared items' } : undefined;
  const news = top?.k === 'reply' ? undefined : top;
  const messages = msgUnread ? waitingKind('msg', msgUnread) : undefined;
  const mail = on._mailNew ? { color: '#eab308', label: `New email (${on._mailCount || 1})` } : undefined;
  const lit = shares ?? news ?? messages ?? mail;
  const mark = document.getElementById('footerHome');
  if (!mark) return;
  mark.classList.toggle('lit', Boolean(lit));
  mark.style.setProperty('--zv-nc', lit?.color ?? '');
  mark.title = lit ? `${lit.label} — click to view` : '';
}
