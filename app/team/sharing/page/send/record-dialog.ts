// Sends one record, or several, to an address.
import { ask } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { field } from '#core/page/kit.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { createShare, takeBackShares, type ShareItem } from '../../shared/received.ts';
import { _zvE2eWaitingToast, box, closeDialog, say, showDialog, tellIn, typedIn } from '../pieces.ts';

type ShareContext = ShareItem | { entityLabel: string; bulk: ShareItem[] };
declare module '#core/page/handlers.ts' {
  interface Handlers {
    _shareCtx: ShareContext | null;
  }
}
Object.assign(on, { _shareCtx: null });

const closesAfterMs = 900;
/** What is on its way, or has gone: a second press sends nothing twice. */
let sending: ShareContext | undefined;

function open(context: ShareContext, label: string): void {
  on._shareCtx = context;
  const to = {
    id: 'shareToEmail',
    placeholder: 'The address their zovira shares as',
    autofocus: true,
    list: 'shareDirectory',
    onfocus: call('_orgColleaguesInto', 'shareDirectory'),
    oninput: call('_orgDirectoryFind', value, 'shareDirectory'),
  };
  const body = html`${field({ label: 'To', type: 'email', more: to })}<datalist id="shareDirectory"></datalist>
    ${field({ label: 'Password', type: 'password', hint: 'Not needed: a share is sealed so that only its recipient can open it.', more: { id: 'sharePassword' } })}
    <p id="shareModalStatus" class="share-status" role="status"></p>`;
  showDialog(
    { id: 'shareModal', titleId: 'shareModalTitle', title: `Share ${label}`, width: 460, body },
    { label: 'Share', press: call('submitShare') },
  );
}

export function openShareModal(entityType: string, entityId = '', entityLabel = '', payload: object | null = null): void {
  open({ entityType, entityId, entityLabel, payload }, entityLabel || entityType || 'item');
}

export function openShareModalBulk(items: ShareItem[] = [], summary = ''): void {
  const entityLabel = summary || `${items.length} records`;
  open({ entityLabel, bulk: items }, entityLabel);
}

export function closeShareModal(): void {
  closeDialog('shareModal');
}

export async function submitShare(): Promise<void> {
  const context = on._shareCtx;
  if (!context || context === sending) return;
  const [typed, password] = [typedIn('shareToEmail'), box('sharePassword')?.value ?? ''];
  // Mail programs copy it with the name: Ben Smith <ben@harbor.example>.
  const toEmail = typed.includes('<') ? firstAddress(typed) || typed : typed;
  if (!toEmail) return tellIn('shareModalStatus', 'Enter a recipient email.', 'late');
  sending = context;
  tellIn('shareModalStatus', 'Sharing…');
  const tell = (text: string, tone: 'share-done' | 'late'): void =>
    void (on._shareCtx === context && tellIn('shareModalStatus', text, tone));

  const isBulk = 'bulk' in context;
  const items = isBulk ? context.bulk : [context];
  const failed: [ShareItem, string][] = [];
  const waiting: string[] = [];
  for (const item of items) {
    const answer = await ask(createShare, { ...item, toEmail, password });
    if (!answer.ok) failed.push([item, answer.error]);
    else if (answer.waiting) waiting.push(answer.id);
  }

  const sent = items.length - failed.length;
  if (!sent || failed.length) {
    const [why = 'There is nothing to share.'] = failed.map(([, error]) => error);
    const message = sent
      ? `Shared ${sent} with ${toEmail}. Not shared: ${failed.map(([item]) => item.entityLabel).join(', ')}. ${why}`
      : why;
    // Another press sends only what is left.
    sending = undefined;
    if (isBulk) context.bulk = failed.map(([item]) => item);
    tell(message, 'late');
    say('error', 'Share failed', message);
  } else {
    tell(isBulk ? `Shared ${sent} with ${toEmail}` : `Shared with ${toEmail}`, 'share-done');
    say('success', 'Shared', isBulk ? `${sent} sent to ${toEmail}` : `Sent to ${toEmail}`);
    setTimeout(() => on._shareCtx === context && closeShareModal(), closesAfterMs);
  }
  if (waiting.length) _zvE2eWaitingToast([toEmail], waiting);
}

export async function _shareTakeBack(ids: string[]): Promise<void> {
  const answer = await ask(takeBackShares, { ids });
  if (!answer.ok) return say('error', 'Not taken back', answer.error);
  if (answer.removed) say('success', 'Taken back', 'It goes to nobody.');
  else say('info', 'It has gone out already');
}
