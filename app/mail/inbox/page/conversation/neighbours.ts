import type { Html } from '#core/page/html.ts';
import type { ToCome } from '#core/page/to-come.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import type { SendRequest } from '#mail/mailbox/shared/sending.ts';
import type { ThreadContext } from './context.ts';

interface MailFile {
  name: string;
  mime: string;
  size: number;
  data: string;
}

/** What the reader, its rail and the quick reply call of other features. Each may be absent: what leads there is left out then. */
interface Neighbours {
  _inboxBarMount(hash: string, msgId: string): boolean;
  _inboxActionBarHtml(hash: string, msgId: string): Html;
  _inboxMarkMsgsQuietly(ids: string[]): unknown;
  _inboxCreateTask(who: string, subject: string): unknown;
  _inboxRenameContact(id: string, name: string): unknown;
  _zvDocsOpenFor(companyId: string): unknown;

  _mailCompose(options: { hash: string; mode: 'reply'; companyId: string; to?: string }): unknown;
  _inboxComposeTo(address: string): unknown;
  _mailSend(
    request: SendRequest,
    options: { answers?: { id: string; mode: 'reply' } },
  ): Promise<{ ok: true } | (Partial<Refused> & { ok: false; declined?: true })>;
  _mailSignatureHtml(): Promise<string>;
  _mailFromSel: string;
  _mailAtts: MailFile[];
  _zvReplyStyle(): 'threaded' | 'messages' | 'raw';
  _zvQuoteFetchHtmlX(id: string): Promise<{ html: string; own: boolean; mine?: boolean }>;
  _zvQuoteRichMap(context: ThreadContext, most: number): Promise<Record<string, string>>;
  _zvHtmlIsRich(html: string): boolean;
  _evtInsertMenuAt(press: MouseEvent, boxId: string): unknown;
  _msgvAiDraft(hash: string): unknown;
  _msgvAttPick(hash: string): unknown;
  _msgvAttList(hash: string): MailFile[];
  _msgvAttRender(hash: string): unknown;
  _inboxOptOut(email: string, link?: HTMLElement): unknown;
  _inboxEnrollGo(contactId: string, button: HTMLButtonElement): unknown;

  /** Redraws the list of trusted senders in the settings. */
  _trustRenderList(): unknown;
  /** Offers what can be done with a marked passage; false when it is too short. */
  _evtCtxFromSelection(selection: Selection | null, x: number, y: number, messageId: string): boolean;
  _zvMoveHereOk(people: { email: string }[], homeId: string, contactAccountId: string, openKey: string): boolean;
  _ownerGetSecret(): string;
  _accountTeamSaveOp(
    type: string,
    id: string,
    change: { op: 'add'; member: { name: string; email: string; role: string; source: string } },
    done: (answer: { ok: boolean; error?: string } | null) => void,
  ): unknown;

  /** The Deep Dive: its account, its forms, and what it offers other screens. */
  _ddState: { companyId?: string; record?: Partial<AnyRecord> } | null;
  _ddAddOpp(): unknown;
  _ddAddTask(): unknown;
  _zvAccountHeaderChips(
    id: string,
    name: string,
    record: Partial<AnyRecord>,
    type: string,
    options: { mailOnly: boolean },
  ): Promise<Html | string>;
  _ddBuildAndDownloadEml(to: string, subject: string, html: string, text: string, options: { reply: boolean }): Promise<unknown>;
  _zvReplyRef: { messageId: string; references: string } | null;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
