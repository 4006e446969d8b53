import { type Handlers, on } from '#core/page/handlers.ts';
import type { AnsweredMail, ComposeMode, ComposeOptions, MailAttachment, ReplyStyle } from '../shared/compose.ts';
import type { KeptEvent } from '#day/calendar/shared/events.ts';
import type { OpenDeals } from '../shared/inserts.ts';
import { recipientLine } from '#core/shared/typed-recipients.ts';

export type ThreadContext = Handlers['_inboxThreadData'][string];

/** What the open composer was opened for. */
export interface MailContext extends Pick<ComposeOptions, 'followUps' | 'onSent' | 'onClose'> {
  hash: string;
  companyId: string;
  recordId?: string | undefined;
  kind: string;
  source: string;
  toOverride?: string | undefined;
  ccOverride?: string | undefined;
  bcc?: string | undefined;
  subjectOverride?: string | undefined;
  mountId: string;
  draftId: string;
  bodyHtmlOverride: string;
}

/** What other features read and set of this window's composer, through `on`. */
interface ComposerState {
  _mailCtx: MailContext | null;
  _mailAtts: MailAttachment[];
  /** The draft that the open mail is saved into. */
  _mailDraftId: string;
  _mailJustSent: boolean;
  /** The mailbox that the user chose to send from; it holds for every later mail of this window. */
  _mailFromSel: string;
  /** The identity of the answered message, for mails that are built as files. */
  _zvReplyRef: Pick<AnsweredMail, 'messageId' | 'references'> | null;
  _zvReplyTargetId: string;
  _zvReplyMode: string;
  /** The addresses that were opted out in this window. */
  _inboxOptedOut: { [address: string]: true };

  /** The editor that inserts go into; the composer's when empty. */
  _evtTargetRte: string;
  _evtEventsOnly: boolean;
  _evtSavedRange: Range | null;
  /** The saved events and the open deals, as the insert menu last read them. */
  _evtCache: { [id: string]: KeptEvent };
  _zvOppTbl: OpenDeals | null;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends ComposerState {}
}
const atStart: ComposerState = {
  _mailCtx: null,
  _mailAtts: [],
  _mailDraftId: '',
  _mailJustSent: false,
  _mailFromSel: '',
  _zvReplyRef: null,
  _zvReplyTargetId: '',
  _zvReplyMode: '',
  _inboxOptedOut: {},
  _evtTargetRte: '',
  _evtEventsOnly: false,
  _evtSavedRange: null,
  _evtCache: {},
  _zvOppTbl: null,
};
Object.assign(on, atStart);

export interface Envelope {
  to: string;
  cc: string;
  bcc: string;
  subject: string;
  fromAccount: string;
}

export interface DraftState {
  text: string;
  files: readonly MailAttachment[];
}

/** The mail that is being written. It holds its own elements, so it can still be saved after its host was drawn over. */
export interface Writing {
  context: MailContext;
  thread: ThreadContext;
  answers: AnsweredMail | undefined;
  style: ReplyStyle;
  host: HTMLElement;
  view: HTMLElement;
  editor: HTMLElement;
  /** Saves and the send take turns. */
  turn: Promise<unknown>;
  /** What it began with, before the user touched it. */
  begun: Envelope;
  /** The mailbox that it was to leave from is private, so the app left the signature out. */
  lacksSignature?: boolean;
  /** The draft that was opened, and what the last save held. */
  opened?: DraftState;
  saved?: DraftState;
  /** The id under which it is first saved. */
  newId: string;
  /** The last save of its draft that this window knows. */
  edition: string | undefined;
  pause?: ReturnType<typeof setTimeout>;
}

export const composer: { writing: Writing | null } = { writing: null };

export const statusLine = 'inbCmpStatus2';
export const drawerId = 'inbComposeOverlay';

export const isReply = (mode: ComposeMode | undefined): boolean => mode === 'reply' || mode === 'replyall';

export function fieldOf({ view }: Pick<Writing, 'view'>, name: 'From' | 'To' | 'Cc' | 'Bcc' | 'Subj'): HTMLInputElement | null {
  return view.querySelector<HTMLInputElement>(`#inbCmp${name}2`);
}

export function envelopeOf(writing: Pick<Writing, 'view'>): Envelope {
  const line = (name: 'To' | 'Cc' | 'Bcc'): string => recipientLine(fieldOf(writing, name)?.value ?? '');
  return {
    to: line('To'),
    cc: line('Cc'),
    bcc: line('Bcc'),
    subject: fieldOf(writing, 'Subj')?.value.trim() ?? '',
    fromAccount: fieldOf(writing, 'From')?.value || on._mailFromSel,
  };
}

export function inTurn<Result>(writing: Writing, work: () => Promise<Result>): Promise<Result> {
  const done = writing.turn.then(work);
  writing.turn = done.catch(() => {});
  return done;
}
