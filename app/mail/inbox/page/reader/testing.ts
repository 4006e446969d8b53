import { on } from '#core/page/handlers.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';
import { _emailThreadSegments } from '#mail/mailbox/shared/reading/segments.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _zvBareAddr } from '../../shared/turns/names.ts';

export const elin = 'Elin Hale <elin@quorvel.example>';
export const dana = 'Dana Castell <dana@marsvik.example>';

/** The whole page over a server that knows nothing but the user. */
export async function startPage(): Promise<Served> {
  openFrame();
  const served = serve({
    'GET /api/config': { userName: 'Elin Hale', userEmail: 'elin@quorvel.example', signature: 'Elin\nQuorvel' },
    'POST /api/config': { ok: true },
    '/api/entity-types': { ok: true, types: {} },
    '/api/people/enrich': { ok: true, people: {} },
    '/api/inbox/read': { ok: true },
    '/api/inbox/thread-summary': { ok: true, needsSetup: true },
  });
  await import('#features.page.ts');
  await import('#core/page/second-halves.ts');
  await on._zvCfgEnsure();
  return served;
}

/** The mail `at` of a thread, whole, each an answer to the first. */
export function mail(thread: string, at: number, given: Partial<InboxMessage> = {}): InboxMessage {
  const { from = dana, body = `Words ${at}` } = given;
  const sent = `2026-03-0${at}T10:00:00Z`;
  const identity = { id: `${thread}${at}`, messageId: `<${thread}${at}@x>`, inReplyTo: at > 1 ? `<${thread}1@x>` : '' };
  const segments = _emailThreadSegments(body, from, sent, _zvBareAddr(from));
  const envelope = from === elin ? { dir: 'out' as const, to: dana } : { dir: 'in' as const, to: elin };
  return {
    ...identity,
    ...envelope,
    from,
    subject: `Sensors ${thread}`,
    at: sent,
    body,
    segments,
    bodyHtml: '',
    companyId: 'sea',
    ...given,
  };
}

/** Lays out an account's columns as the inbox does, with these messages loaded for it. */
export function layOut({ answers, asked }: Served, messages: InboxMessage[]): void {
  const wanted = (): string | null | undefined => asked.at(-1)?.query.get('id');
  answers['/api/inbox/message'] = () => ({ ok: true, message: messages.find(({ id }) => id === wanted()) });
  answers['/api/inbox/conversation'] = () => ({ ok: true, messages: messages.filter(({ id }) => id[0] === wanted()?.[0]) });
  Object.assign(on, { _inboxThreadMsgs: structuredClone(messages), _inboxCurKey: 'sea', _inboxCurName: 'Marsvik' });
  document.getElementById('columns')?.remove();
  const pane = '<section id="inbReadPane" style="height:600px"></section>';
  document.body.insertAdjacentHTML(
    'beforeend',
    `<div class="mail" id="columns"><div></div>${pane}<div><div id="inbAcctHdr"></div><div id="inbWorkCol"></div></div></div>`,
  );
  document.getElementById('toasts')?.remove();
}

/** Opens the conversation of a loaded message, and gives its hash. */
export async function openThread(id: string): Promise<string> {
  const hash = on._inboxMsgThreadHash(on._inboxThreadMsgs.find((message) => message.id === id)!);
  await on._inboxOpenThread(hash);
  // The rail follows a frame later.
  await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
  return hash;
}

export function texts(selector: string): string[] {
  return Array.from(document.querySelectorAll(selector), ({ textContent }) => textContent.trim());
}

export function lastToast(): string {
  return texts('#toasts > :last-child :is(.toast-title, .toast-msg)').join(' — ');
}

/** What was posted to a path, in order. */
export function posted({ asked }: Served, path: string): unknown[] {
  return asked.filter((one) => one.path === path && one.body).map(({ body }) => body);
}
