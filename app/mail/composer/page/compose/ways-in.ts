/** The ways into the composer from the inbox, and from an address link anywhere. */
import { on } from '#core/page/handlers.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showToast } from '#core/page/toast.ts';
import { accountKey, type ComposeMode } from '../../shared/compose.ts';
import { _zvMailtoParse, type MailtoLink } from '../../shared/text.ts';
import { byId } from '../editor/dom.ts';
import { _inbComposeSqueeze } from './host.ts';
import { _mailCompose, blankHash } from './open.ts';

/** The account of what the inbox shows, while it shows. */
function openCompany(): string {
  return shownPanel() === 'inbox' ? accountKey(on._inboxOpenMsgObj?.companyId) || on._inboxOpenAccount() : '';
}

export async function _inboxComposeTo(email: string, name = ''): Promise<void> {
  const to = email.trim();
  if (!to) return;
  await _mailCompose({ mode: 'new', hash: blankHash(), to, title: '', companyId: openCompany(), kind: 'oneoff', source: 'inbox' });
  showToast({ kind: 'info', title: 'Composing', msg: `To ${name || to}` });
}

/** A blank mail in a window of its own, or here when there can be none. */
export function _inboxComposeNew(): void {
  on._zvReplyRef = null;
  if (!on._zvComposeFrame && on._zvPopWindow('/?zvwin=inbox&zvrole=composer&zvcompose=1', 'zvComposeWindow', 'The composer')) return;
  void _mailCompose({ mode: 'new', hash: blankHash(), to: '', companyId: '', kind: 'oneoff', source: 'inbox' });
}

/** Reply, Reply all and Forward of the action bar. */
export async function _inboxBarCompose(given: string, mode: ComposeMode, ai = false): Promise<void> {
  const hash = on._inboxLiveHash(given);
  const open = on._inboxOpenMsgObj;
  // A switch of views can leave a hash without its messages.
  if (open && !on._inboxThreadData[hash]?.msgs.length)
    on._inboxThreadData[hash] = { key: hash, title: open.subject, msgs: [open], anchorAt: open.at, replyToId: open.id };
  const mount = ['inbThreadComposeHost', 'inboxCompose', 'inbComposeCol'].find((id) => byId(id)?.parentElement?.checkVisibility());
  await _mailCompose({ hash, mode, ai: Boolean(ai), mount, companyId: on._inboxOpenAccount(), kind: 'reply', source: 'inbox' });
  if (on._mailCtx?.hash === hash) _inbComposeSqueeze(true);
}

function read(href: string): MailtoLink | undefined {
  try {
    return _zvMailtoParse(href);
  } catch {
    return undefined;
  }
}

/** Writes the mail that a `mailto:` address asks for; false when it names nobody. */
export function _mailComposeLink(href: string): boolean {
  const link = read(href);
  if (!link?.to) return false;
  const { to, cc, subject, body, extra } = link;
  void _mailCompose({ mode: 'new', hash: blankHash(), kind: 'oneoff', to, cc, subject, body, companyId: openCompany() });
  const msg = `That link also listed ${extra.join(', ')} — add them in the To field if you want them.`;
  if (extra.length) showToast({ kind: 'info', title: `Composing to ${to}`, msg });
  return true;
}

/** A plain click on an address link writes the mail here, where it is filed, and not in the system's mail program. */
export function composeFromLink(press: MouseEvent): void {
  const isPlain = !press.button && !press.defaultPrevented && !press.metaKey && !press.ctrlKey && !press.shiftKey && !press.altKey;
  const link = isPlain && press.target instanceof Element ? press.target.closest('a[href^="mailto:" i]') : null;
  if (!link || link.closest('#sigEditorWrap, #sigPreview, #cfgSignature, [data-native-mail], [contenteditable=true]')) return;
  if (!_mailComposeLink(link.getAttribute('href') ?? '')) return;
  press.preventDefault();
  press.stopPropagation();
  // The composer can't be used behind a dialog.
  link.closest('dialog')?.close();
}
