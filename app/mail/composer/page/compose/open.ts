/** The one composer: opening it for a new mail, an answer or a draft. */
import { ask } from '#core/page/ask.ts';
import { takeDropped } from '#core/page/dropped-files.ts';
import { on } from '#core/page/handlers.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showToast } from '#core/page/toast.ts';
import { newId } from '#core/shared/records.ts';
import { readConversation } from '#mail/inbox/shared/routes.ts';
import { _bodyCarriesQuote } from '#mail/mailbox/shared/reading/quote.ts';
import { accountKey, type ComposeMode, type ComposeOptions } from '../../shared/compose.ts';
import { newDraftPrefix, readDraft, type WholeDraft } from '../../shared/routes.ts';
import { _inboxTextToHtml } from '../../shared/text.ts';
import { caretAtEnd, composerBody } from '../editor/dom.ts';
import { openOnBraces } from '../insert/menu.ts';
import { _inboxQuoteToggle, _zvComposeStyleHint, _zvQuoteFindIsland, _zvReplyStyle, answeredIn, editorHtml } from '../quote/island.ts';
import { composer, drawerId, envelopeOf, fieldOf, isReply, type MailContext, type ThreadContext, type Writing } from '../state.ts';
import { answersSame, envelopeFor, readdress } from './addressing.ts';
import { draftIntoComposer } from './ai.ts';
import { _mailArrived, bring } from './arriving.ts';
import { _mailAttachAll, _mailAttRender, _mailDocPick, attachFilesOf } from './attachments.ts';
import { _inboxComposeClose, noteFocus } from './close.ts';
import { holdsWork, noteInAddress, rememberAsOpened, saveAfterPause, saveAloud } from './drafts.ts';
import { _mailEnsureModalHost, bringForward, hostFor, leaveHost } from './host.ts';
import { _mailFromPickerHtml, mailboxFor } from './recipients.ts';
import { _mailAutoSignature, signed } from './signature.ts';
import { viewHtml } from './view.ts';

const titles: Record<ComposeMode, string> = { new: 'New email', reply: 'Reply', replyall: 'Reply', forward: 'Forward' };

/** The hash of a blank mail. */
export const blankHash = (): string => `__compose__${Date.now().toString(36)}`;

/** Opens the composer. A mail that is being written is saved first; while it can't be, it stays and this one doesn't open. */
export function _mailCompose(options: ComposeOptions = {}): Promise<void> {
  return open(options);
}

/** The record of one of the user's own types whose page is open. */
function ownRecordOnPage(): string | undefined {
  const page = shownPanel() === 'record' ? on._entityDetailState : null;
  return page && on._edtDef(page.type) ? page.id : undefined;
}

async function open(options: ComposeOptions, draft?: WholeDraft): Promise<void> {
  const { mode = 'new', title = '', msgs = [], to = '', mount = '' } = options;
  const hash = options.hash || `__mc_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`;
  const thread = (on._inboxThreadData[hash] ??= { key: hash, title, msgs, _composeTo: to });
  if (mode !== 'new') await readWhole(thread);

  const before = composer.writing;
  if (before) await _mailArrived(before.editor);
  if (before && holdsWork(before)) {
    if (answersSame(before, thread, options)) return readdress(before, mode);
    if (!(await saveAloud(before))) return bringForward(before);
  }

  if (composer.writing) leaveHost(composer.writing, { keepHost: composer.writing.host === hostFor(mount) });
  on._mailCtx = contextFor(hash, thread, options);
  if (mode === 'new' && !draft) on._mailCtx.recordId ??= ownRecordOnPage();
  on._composeRestore();
  _inboxThreadCompose(hash, mode, Boolean(options.ai), draft);
  for (const id of options.attachDocIds ?? []) void _mailDocPick(String(id));
}

function contextFor(hash: string, thread: ThreadContext, options: ComposeOptions): MailContext {
  const { mode, to, cc, bcc, subject, companyId, recordId, kind = '', source = '', mount = '', draftId = '' } = options;
  const { body = '', bodyHtml, followUps, onSent, onClose } = options;
  return {
    hash,
    // An answer is filed where the answered mail is, which may have been put there by hand.
    companyId: companyId || (isReply(mode) ? accountKey(answeredIn(thread)?.companyId) : ''),
    recordId,
    kind,
    source,
    followUps,
    onSent,
    onClose,
    toOverride: to,
    ccOverride: cc,
    bcc,
    subjectOverride: subject,
    mountId: mount,
    draftId,
    bodyHtmlOverride: bodyHtml || _inboxTextToHtml(body),
  };
}

/** A list holds only the beginning of each mail, and none of its files. */
async function readWhole(thread: ThreadContext): Promise<void> {
  const answered = answeredIn(thread);
  if (!answered || answered.attachments || answered.id.startsWith('local-')) return;
  const conversation = await ask(readConversation, { id: answered.id });
  if (conversation.ok && conversation.messages.some(({ id }) => id === answered.id)) thread.msgs = conversation.messages;
}

/** Draws the composer for the context in `_mailCtx`. */
export function _inboxThreadCompose(hash: string, mode: ComposeMode = 'new', ai = false, draft?: WholeDraft): void {
  const [context, thread] = [on._mailCtx, on._inboxThreadData[hash]];
  if (!context || !thread) return;
  const answered = mode === 'new' ? undefined : answeredIn(thread);
  const fromAccount = draft?.fromAccount || mailboxFor(answered);
  const answers = answered && { id: answered.id, mode, messageId: answered.messageId, references: answered.references };
  const opening: Opening = { hash, context, thread, mode, fromAccount, answers: draft ? draft.answers : answers, draft };
  tellPage(opening);
  noteFocus();
  const writing = draw(opening);
  composer.writing = writing;
  listen(writing);
  on._msgvBoxes(false);

  fillIn(writing, hash);
  if (draft) rememberAsOpened(writing);
  if (mode !== 'new') void bring(writing.editor, _mailAutoSignature());
  if (mode === 'forward' && answered && !draft) void attachFilesOf(writing, answered);
  if (!on._zvCfgCache) void addFromPicker(writing, fromAccount);
  if (ai) void draftIntoComposer(writing);
}

/** What the composer is drawn from. */
interface Opening extends Pick<Writing, 'context' | 'thread' | 'answers'> {
  hash: string;
  mode: ComposeMode;
  fromAccount: string;
  draft: WholeDraft | undefined;
}

/** Sets what other features read of the open mail; all else about it stands in `composer.writing`. */
function tellPage({ context, answers, mode, draft }: Opening): void {
  on._zvReplyRef = answers && isReply(mode) ? { messageId: answers.messageId, references: answers.references } : null;
  on._zvReplyTargetId = answers?.id ?? '';
  on._zvReplyMode = mode;
  on._mailDraftId = context.draftId;
  noteInAddress(context.draftId);
  on._mailJustSent = false;
  on._mailAtts = [...(draft?.attachments ?? [])];
}

function draw({ hash, context, thread, answers, mode, fromAccount, draft }: Opening): Writing {
  const style = draft?.replyStyle ?? _zvReplyStyle();
  const host = hostFor(context.mountId) ?? _mailEnsureModalHost(titles[mode]);
  host.hidden = false;
  host.innerHTML = viewHtml({
    hash,
    title: titles[mode],
    inDrawer: host.parentElement?.id === drawerId,
    ...envelopeFor(mode, context, thread),
    bcc: draft?.bcc ?? context.bcc ?? '',
    fromAccount,
    style,
  }).text;
  const [view, editor] = [host.firstElementChild as HTMLElement, host.querySelector(`#${composerBody}`) as HTMLElement];
  return {
    context,
    thread,
    answers,
    style,
    host,
    view,
    editor,
    turn: Promise.resolve(),
    newId: newId(newDraftPrefix, 8),
    edition: draft?.edition,
    begun: envelopeOf({ view }),
  };
}

/** Puts in the text that was handed over, and below it what is answered. */
function fillIn(writing: Writing, hash: string): void {
  const { editor, context } = writing;
  editor.innerHTML = editorHtml(context.bodyHtmlOverride) || '<div><br></div>';
  focusFirstMissing(writing);
  // The text may quote the conversation already, in another program's way.
  const isQuoted = !_zvQuoteFindIsland(editor) && _bodyCarriesQuote(context.bodyHtmlOverride);
  if (context.source !== 'drafts' && !isQuoted) _inboxQuoteToggle(hash);
  _zvComposeStyleHint();
  _mailAttRender();
}

function focusFirstMissing(writing: Writing): void {
  const missing = (['To', 'Subj'] as const).map((name) => fieldOf(writing, name)).find((field) => !field?.value);
  if (missing) missing.focus();
  else if (writing.context.bodyHtmlOverride) caretAtEnd(writing.editor);
  else writing.editor.focus();
}

/** In a window that has not read the configuration yet. */
async function addFromPicker({ view }: Writing, wanted: string): Promise<void> {
  await on._zvCfgEnsure();
  view.querySelector('.composer-fields')?.insertAdjacentHTML('afterbegin', _mailFromPickerHtml('', wanted || mailboxFor()).text);
}

function listen(writing: Writing): void {
  const { view, editor } = writing;
  view.addEventListener('input', () => saveAfterPause(writing));
  editor.addEventListener('input', (typed) => typed instanceof InputEvent && typed.data?.endsWith('{') && openOnBraces(editor));
  takeDropped(view, _mailAttachAll);
  view.addEventListener('keydown', (press) => {
    const sends = press.key === 'Enter' && (press.ctrlKey || press.metaKey);
    const closes = press.key === 'Escape' && !document.querySelector('dialog:open, select:open, .float:popover-open');
    if (press.defaultPrevented || (!sends && !closes)) return;
    press.preventDefault();
    press.stopPropagation();
    void (sends ? on._mailComposeSend() : _inboxComposeClose());
  });
}

/** Opens a draft as it was left: with its copies, its files and the message that it answers. */
export async function _inboxOpenDraft(id: string): Promise<void> {
  if (composer.writing && on._mailDraftId === id) return bringForward(composer.writing);
  const answer = await ask(readDraft, { id });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not open the draft', msg: answer.error });
  const { draft } = answer;
  const { answers, to = '', cc = '', subject = '', companyId, recordId, bodyHtml, body, followUps } = draft;
  const conversation = answers?.id ? await ask(readConversation, { id: answers.id }) : undefined;
  const hash = `draft_${id}`;
  on._inboxThreadData[hash] = {
    key: hash,
    title: subject,
    msgs: conversation?.ok ? conversation.messages : [],
    replyToId: answers?.id ?? '',
  };
  const thread = on._inboxThreadData[hash];
  const text = bodyHtml || _inboxTextToHtml(body ?? '');
  const html = draft.unsigned ? await signed(text, thread, draft.fromAccount || mailboxFor(answeredIn(thread))) : bodyHtml;
  const kind = isReply(answers?.mode) ? 'reply' : draft.kind === 'followup' ? 'followup' : 'oneoff';
  await open(
    {
      mode: answers?.mode ?? 'new',
      hash,
      to,
      cc,
      subject,
      companyId,
      recordId,
      kind,
      source: 'drafts',
      draftId: id,
      bodyHtml: html,
      body,
      followUps,
    },
    draft,
  );
}
