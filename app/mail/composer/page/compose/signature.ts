import { ask } from '#core/page/ask.ts';
import { cleanHtml } from '#core/page/clean-html.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import type { Config } from '#core/shared/config.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { isPrivateSend } from '#mail/mailbox/shared/mailbox-side.ts';
import { leavingFrom } from '#mail/mailbox/shared/senders.ts';
import { logoOf, logoToken, signatureHtml, type Signing } from '#mail/mailbox/shared/signature.ts';
import { announceInput, byId, composerBody, inert, signatureIn } from '../editor/dom.ts';
import { _zvComposerLook, _zvComposeStyleHint } from '../quote/island.ts';
import { composer, envelopeOf, type ThreadContext, type Writing } from '../state.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    /** The signature and the logo as this window last read or saved them. */
    _cachedSignature?: string;
    _cachedOrgLogo?: string;
    _cachedOrgLogoUrl?: string;
  }
}

/** Read anew for each insert, with the mailboxes; what can't be read stays as it was. */
export async function readSigning(): Promise<Config> {
  const config = await ask(readConfig, {});
  if (!('error' in config)) {
    on._cachedSignature = config.signature ?? '';
    on._cachedOrgLogo = config.orgLogo ?? '';
    on._cachedOrgLogoUrl = config.orgLogoUrl ?? '';
  }
  const mailboxes = 'error' in config ? on._zvCfgCache : config;
  return {
    ...mailboxes,
    signature: on._cachedSignature ?? '',
    orgLogo: on._cachedOrgLogo ?? '',
    orgLogoUrl: on._cachedOrgLogoUrl ?? '',
  };
}

function blockOf(signing: Signing): string {
  const signature = signatureHtml(signing);
  return signature && `<div data-zv-sig="1"><br>${cleanHtml(signature).text}</div>`;
}

/**
 * The signature block of a mail that leaves from this mailbox. Empty when no signature is saved, and for the private one
 * of two mailboxes: the signature tells of the user's work.
 */
export async function _mailSignatureHtml(from = ''): Promise<string> {
  const signing = await readSigning();
  return isPrivateSend({ accountEmail: leavingFrom(signing, from) }, signing) ? '' : blockOf(signing);
}

function addAboveQuote(editor: HTMLElement, block: string): void {
  let below: Element | null = editor.querySelector('[contenteditable=false]');
  while (below?.previousSibling instanceof HTMLBRElement) below = below.previousSibling;
  if (below) below.insertAdjacentHTML('beforebegin', block);
  else editor.insertAdjacentHTML('beforeend', editor.hasChildNodes() ? block : `<div><br></div>${block}`);
}

/** What the app prepared, as the user's own mail: signed, where no style of its own closes it. */
export async function signed(html: string, thread: ThreadContext, from: string): Promise<string> {
  return html + (_zvComposerLook(thread) === 'messages' ? '' : await _mailSignatureHtml(from));
}

/** Signs a reply or a forward that has just opened. */
export async function _mailAutoSignature(): Promise<true> {
  const [editor, context] = [byId(composerBody), on._mailCtx];
  if (!editor || !context || context.source === 'drafts' || _zvComposerLook(on._inboxThreadData[context.hash]) === 'messages') return true;
  const { writing } = composer;
  const block = await _mailSignatureHtml(writing ? envelopeOf(writing).fromAccount : '');
  if (block && !signatureIn(editor)) addAboveQuote(editor, block);
  if (writing) writing.lacksSignature = !block;
  _zvComposeStyleHint();
  return true;
}

/** An answer that is to leave from another mailbox is signed as one that began there, unless the user changed or removed the signature. */
export async function signAgain(writing: Writing, from: string): Promise<true> {
  const [wanted, usual] = [await _mailSignatureHtml(from), blockOf(await readSigning())];
  const earlier = signatureIn(writing.editor);
  if (earlier) {
    writing.lacksSignature = !wanted && earlier.textContent === inert(usual).textContent;
    if (writing.lacksSignature) earlier.remove();
  } else if (writing.lacksSignature) await _mailAutoSignature();
  return true;
}

export let _zvLogoHintShown = false;

export async function _mailInsertSignature(editorId?: string): Promise<void> {
  const editor = byId(editorId || composerBody);
  if (!editor) return;
  const signing = await readSigning();
  const block = blockOf(signing);
  if (!block)
    return void showToast({ kind: 'warning', title: 'No signature saved', msg: 'Add one in Settings → My Info → Email signature.' });
  const earlier = signatureIn(editor);
  if (earlier) earlier.outerHTML = block;
  else addAboveQuote(editor, block);
  announceInput(editor);
  _zvComposeStyleHint();
  if (_zvLogoHintShown || !logoOf(signing) || signing.signature?.includes(logoToken)) return;
  _zvLogoHintShown = true;
  showToast({
    kind: 'info',
    title: 'Logo added above your signature',
    msg: 'Put {{org_logo}} in your signature (Settings → My Info) to choose exactly where it sits.',
  });
}
