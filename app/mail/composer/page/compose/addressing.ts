/** Whom a mail goes to and what it is called, as the message that it answers has it. */
import { on } from '#core/page/handlers.ts';
import { answerLine, type InboxMessage } from '#mail/inbox/shared/message.ts';
import { _inboxAddrsIn } from '#mail/inbox/shared/turns/names.ts';
import { answeringSubject } from '#mail/inbox/shared/turns/threads.ts';
import type { ComposeMode, ComposeOptions } from '../../shared/compose.ts';
import { answeredIn } from '../quote/island.ts';
import { envelopeOf, fieldOf, isReply, type MailContext, type ThreadContext, type Writing } from '../state.ts';
import { saveAfterPause } from './drafts.ts';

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

function subjectFor(mode: ComposeMode, title: string): string {
  return mode === 'new' || !title ? title : answeringSubject(title, mode === 'forward' ? 'Fwd' : 'Re');
}

/** Whom the mail goes to and what it is called, unless whoever opens the composer says so. */
export function envelopeFor(mode: ComposeMode, given: MailContext, thread: ThreadContext): { to: string; cc: string; subject: string } {
  const answered = mode === 'new' ? undefined : answeredIn(thread);
  const { to, cc } = recipientsFor(mode, thread, answered);
  return {
    to: given.toOverride ?? to,
    cc: given.ccOverride ?? cc,
    subject: given.subjectOverride ?? subjectFor(mode, answered?.subject || thread.title),
  };
}

/** Whether an answer to the same mail is being written already, and nothing else was handed over for this one. */
export function answersSame({ answers, view }: Writing, thread: ThreadContext, options: ComposeOptions): boolean {
  const { mode, ai, to, cc, subject, body, bodyHtml, draftId, attachDocIds, followUps } = options;
  const isPlain = ![ai, to, cc, subject, body, bodyHtml, draftId, attachDocIds, followUps].some(Boolean);
  return isPlain && isReply(mode) && isReply(answers?.mode) && answers?.id === answeredIn(thread)?.id && view.checkVisibility();
}

/** Makes the open answer one to the sender or to all. What is written stays, and whom the user added. */
export function readdress(writing: Writing, mode: ComposeMode): void {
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
