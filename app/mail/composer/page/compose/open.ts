/** The one composer: opening it for a new mail, an answer or a draft, and closing it. */
import { ask } from '#core/page/ask.ts';
import { takeDropped } from '#core/page/dropped-files.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { on } from '#core/page/handlers.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showToast } from '#core/page/toast.ts';
import { newId } from '#core/shared/records.ts';
import { answerLine, type InboxMessage } from '#mail/inbox/shared/message.ts';
import { readConversation } from '#mail/inbox/shared/routes.ts';
import { _inboxAddrsIn } from '#mail/inbox/shared/turns/names.ts';
import { answeringSubject } from '#mail/inbox/shared/turns/threads.ts';
import { _bodyCarriesQuote } from '#mail/mailbox/shared/reading/quote.ts';
import { accountKey, type AnsweredMail, type ComposeMode, type ComposeOptions } from '../../shared/compose.ts';
import { newDraftPrefix, readDraft, type WholeDraft } from '../../shared/routes.ts';
import { _inboxTextToHtml } from '../../shared/text.ts';
import { caretAtEnd, composerBody } from '../editor/dom.ts';
import { openOnBraces } from '../insert/menu.ts';
import { _inboxQuoteToggle, _zvComposeStyleHint, _zvQuoteFindIsland, _zvReplyStyle, answeredIn, editorHtml } from '../quote/island.ts';
import { composer, drawerId, envelopeOf, fieldOf, isReply, type MailContext, type ThreadContext, type Writing } from '../state.ts';
import { draftIntoComposer } from './ai.ts';
import { _mailArrived, bring } from './arriving.ts';
import { _mailAttachAll, _mailAttRender, _mailDocPick, attachFilesOf } from './attachments.ts';
import { dropDraft, holdsWork, noteInAddress, rememberAsOpened, saveAfterPause, saveAloud, wasAddressed, wayBack } from './drafts.ts';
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
  const {
    mode = 'new',
    title = '',
    msgs = [],
    to,
    cc,
    subject,
    companyId = '',
    kind = '',
    source = '',
    mount = '',
    draftId = '',
  } = options;
  const hash = options.hash || `__mc_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`;
  const thread = (on._inboxThreadData[hash] ??= { key: hash, title, msgs, _composeTo: to ?? '' });
  if (mode !== 'new') await readWhole(thread);

  const before = composer.writing;
  if (before) await _mailArrived(before.editor);
  if (before && holdsWork(before)) {
    if (answersSame(before, thread, options)) return readdress(before, mode);
    if (!(await saveAloud(before))) return bringForward(before);
  }

  if (composer.writing) leaveHost(composer.writing, { keepHost: composer.writing.host === hostFor(mount) });
  on._mailCtx = {
    hash,
    // An answer is filed where the answered mail is, which may have been put there by hand.
    companyId: companyId || (isReply(mode) ? accountKey(answeredIn(thread)?.companyId) : ''),
    recordId: options.recordId ?? (mode === 'new' && !draft ? ownRecordOnPage() : undefined),
    kind,
    source,
    followUps: options.followUps,
    onSent: options.onSent,
    onClose: options.onClose,
    toOverride: to,
    ccOverride: cc,
    bcc: options.bcc,
    subjectOverride: subject,
    mountId: mount,
    draftId,
    bodyHtmlOverride: options.bodyHtml || _inboxTextToHtml(options.body ?? ''),
  };
  on._composeRestore();
  _inboxThreadCompose(hash, mode, Boolean(options.ai), draft);
  for (const id of options.attachDocIds ?? []) void _mailDocPick(String(id));
}

/** A list holds only the beginning of each mail, and none of its files. */
async function readWhole(thread: ThreadContext): Promise<void> {
  const answered = answeredIn(thread);
  if (!answered || answered.attachments || answered.id.startsWith('local-')) return;
  const conversation = await ask(readConversation, { id: answered.id });
  if (conversation.ok && conversation.messages.some(({ id }) => id === answered.id)) thread.msgs = conversation.messages;
}

function recipientsFor(mode: ComposeMode, thread: ThreadContext, answered: InboxMessage | undefined): { to: string; cc: string } {
  if (mode === 'new') return { to: thread._composeTo ?? '', cc: '' };
  if (mode === 'forward' || !answered) return { to: '', cc: '' };
  const own = on._zvMeSet();
  const others = (line: string): string[] => _inboxAddrsIn(line).filter((address) => !own[address]);
  const sender = answered.dir === 'in' ? answerLine(answered) : '';
  if (mode === 'reply') return { to: others(sender).join(', ') || on._mailCounterparty(answered), cc: '' };
  const to = others([sender, answered.to].join());
  const cc = others(answered.cc ?? '').filter((address) => !to.includes(address));
  return { to: to.join(', '), cc: cc.join(', ') };
}

/** Whether an answer to the same mail is being written already, and nothing else was handed over for this one. */
function answersSame({ answers, view }: Writing, thread: ThreadContext, options: ComposeOptions): boolean {
  const { mode, ai, to, cc, subject, body, bodyHtml, draftId, attachDocIds, followUps } = options;
  const isPlain = ![ai, to, cc, subject, body, bodyHtml, draftId, attachDocIds, followUps].some(Boolean);
  return isPlain && isReply(mode) && isReply(answers?.mode) && answers?.id === answeredIn(thread)?.id && view.checkVisibility();
}

/** Makes the open answer one to the sender or to all. What is written stays, and whom the user added. */
function readdress(writing: Writing, mode: ComposeMode): void {
  const { thread, begun, answers, context, editor } = writing;
  if (answers && answers.mode !== mode) {
    const [given, now] = [recipientsFor(mode, thread, answeredIn(thread)), envelopeOf(writing)];
    const known = new Set([begun.to, begun.cc, given.to, given.cc].flatMap(_inboxAddrsIn));
    for (const [name, key] of [
      ['To', 'to'],
      ['Cc', 'cc'],
    ] as const) {
      const added = _inboxAddrsIn(now[key]).filter((address) => !known.has(address));
      fieldOf(writing, name)!.value = [given[key], ...added].filter(Boolean).join(', ');
    }
    Object.assign(writing, { begun: { ...begun, ...given }, answers: { ...answers, mode } });
    on._zvReplyMode = mode;
    on._zvQuoteRefreshPeople(context.hash);
    saveAfterPause(writing);
  }
  editor.focus();
}

function subjectFor(mode: ComposeMode, title: string): string {
  return mode === 'new' || !title ? title : answeringSubject(title, mode === 'forward' ? 'Fwd' : 'Re');
}

/** Whom the mail goes to and what it is called, unless whoever opens the composer says so. */
function envelopeFor(mode: ComposeMode, given: MailContext, thread: ThreadContext): { to: string; cc: string; subject: string } {
  const answered = mode === 'new' ? undefined : answeredIn(thread);
  const { to, cc } = recipientsFor(mode, thread, answered);
  return {
    to: given.toOverride ?? to,
    cc: given.ccOverride ?? cc,
    subject: given.subjectOverride ?? subjectFor(mode, answered?.subject || thread.title),
  };
}

let focusAgain: ((within: Document) => unknown) | undefined;

/** Draws the composer for the context in `_mailCtx`. */
export function _inboxThreadCompose(hash: string, mode: ComposeMode = 'new', ai = false, draft?: WholeDraft): void {
  const [context, thread] = [on._mailCtx, on._inboxThreadData[hash]];
  if (!context || !thread) return;
  const answered = mode === 'new' ? undefined : answeredIn(thread);
  const answers = draft
    ? draft.answers
    : answered && { id: answered.id, mode, messageId: answered.messageId, references: answered.references };
  const style = draft?.replyStyle ?? _zvReplyStyle();
  const fromAccount = draft?.fromAccount || mailboxFor(answered);
  resetState(context, answers, mode, draft);

  focusAgain = rememberFocus();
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
  const writing: Writing = {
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
  composer.writing = writing;
  listen(writing);
  on._msgvBoxes(false);

  editor.innerHTML = editorHtml(context.bodyHtmlOverride) || '<div><br></div>';
  focusFirstMissing(writing);
  // A text that was handed over may quote the conversation already, in another program's way.
  const isQuoted = !_zvQuoteFindIsland(editor) && _bodyCarriesQuote(context.bodyHtmlOverride);
  if (context.source !== 'drafts' && !isQuoted) _inboxQuoteToggle(hash);
  _zvComposeStyleHint();
  _mailAttRender();
  if (draft) rememberAsOpened(writing);
  if (mode !== 'new') void bring(editor, _mailAutoSignature());
  if (mode === 'forward' && answered && !draft) void attachFilesOf(writing, answered);
  if (!on._zvCfgCache) void addFromPicker(writing, fromAccount);
  if (ai) void draftIntoComposer(writing);
}

function resetState(context: MailContext, answers: AnsweredMail | undefined, mode: ComposeMode, draft: WholeDraft | undefined): void {
  on._zvReplyRef = answers && isReply(mode) ? { messageId: answers.messageId, references: answers.references } : null;
  on._zvReplyTargetId = answers?.id ?? '';
  on._zvReplyMode = mode;
  on._mailDraftId = context.draftId;
  noteInAddress(context.draftId);
  on._mailJustSent = false;
  on._mailAtts = [...(draft?.attachments ?? [])];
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

function close(writing: Writing): void {
  if (composer.writing !== writing) return;
  leaveHost(writing);
  if (on._zvComposeFrame) on._zvComposeSoloClose();
  else if (document.activeElement === document.body) focusAgain?.(document);
}

/**
 * Saves what was written and closes; `isWanted` when the user asked for the mail to be kept as it stands. False when it could
 * not be saved: the composer stays open then.
 */
export async function _inboxComposeClose(isWanted = false): Promise<boolean> {
  const { writing } = composer;
  if (!writing) return true;
  await _mailArrived(writing.editor);
  if (composer.writing !== writing) return true;
  if (holdsWork(writing, { signed: isWanted || wasAddressed(writing) })) {
    if (!(await saveAloud(writing))) {
      bringForward(writing);
      return false;
    }
  } else if (on._mailDraftId === writing.newId && !on._mailJustSent) {
    // What a pause in typing saved has been taken out again since.
    await dropDraft(writing);
  }
  close(writing);
  return true;
}

export async function _mailComposeDiscard(): Promise<void> {
  const { writing } = composer;
  const offerBack = writing && wayBack(writing);
  if (!writing || !(await dropDraft(writing))) return;
  close(writing);
  offerBack?.();
}

/** A pane that held the composer shows another message now. */
export function closeIfDrawnOver(): void {
  const { writing } = composer;
  if (!writing || writing.view.isConnected) return;
  if (holdsWork(writing)) void _inboxComposeClose();
  else close(writing);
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
