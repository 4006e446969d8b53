import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { pricingRequests, type ListedRequest } from '../shared/routes.ts';

/** The open pricing requests, as they were read last. */
export let _zvQuoteOpen: ListedRequest[] = [];
const told = new Set<string>();

const alertOf = (roomId: string, at: string): string => `quote-${roomId}-${at}`;

/** Whoever is answering a request needs no notice of it. */
export function silence(roomId: string, at: string): void {
  const id = alertOf(roomId, at);
  told.add(id);
  on.dismissToast(id);
}

/** Tells of each new request once, leads to its answer, and is silent once that was given, in whichever window. */
export async function poll(): Promise<void> {
  const answer = await ask(pricingRequests, {});
  _zvQuoteOpen = answer.ok ? answer.list : [];
  const open = new Set(_zvQuoteOpen.map(({ roomId, at }) => alertOf(roomId, at)));
  if (answer.ok) for (const id of told) if (!open.has(id)) on.dismissToast(id);
  for (const { roomId, at, name, account, ago } of _zvQuoteOpen) {
    const id = alertOf(roomId, at);
    if (told.has(id)) continue;
    told.add(id);
    const title = `${name} asked for pricing`;
    on.showToast({
      id,
      kind: 'warn',
      title,
      msg: `${account} · ${ago} · from their zone. A buyer asking what it costs is waiting on you.`,
      persistent: true,
      actionLabel: 'Price it now',
      onclickJs: call('_quoteWizard', roomId.replace(/[^\w-]/g, ''), at.replace(/[^\dTZ:.+-]/g, '')),
    });
    try {
      // By its tag the system shows one notice, however many windows tell it.
      const notice = { body: `${account} — from their zone`, tag: id };
      if (Notification.permission === 'granted') new Notification(title, notice);
    } catch {
      // The toast has told it.
    }
  }
}
