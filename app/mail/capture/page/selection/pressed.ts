import type { Pressed } from '#core/page/context-menu.ts';
import { on } from '#core/page/handlers.ts';
import { shownPanel } from '#core/page/panels.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';

const mostKept = 6000;

/** What was selected when the menu of the right button last opened: its beginning, and all of it. */
export let _evtCtxSelText = '';
export let _evtCtxSelFull = '';
/** The addresses of the picture and the link that were pressed. */
export let _zvCtxImgSrc = '';
export let _zvCtxLinkHref = '';

const reader = '#inboxMsgPane, #inbReadPane, #inbConvCol, #ddOrigBody';

/** The message whose words were pressed in the reader, which shows a whole conversation at a time. */
let mail: InboxMessage | undefined;
export const pressedMail = (): InboxMessage | undefined => mail;
/** Who wrote those words, as a header has it: a mail also quotes others. Empty for the user's own. */
let speaker = '';
export const pressedSpeaker = (): string => speaker;

export function keepPressed({ target, selection, picture = '', link = '' }: Pressed): void {
  const { saidIn = '', saidBy = '' } = target.closest<HTMLElement>('[data-said-in]')?.dataset ?? {};
  mail = target.closest(reader) ? (on._zvCtxMsgById(saidIn) ?? on._inboxOpenMsgObj ?? undefined) : undefined;
  speaker = mail ? saidBy || (mail.dir === 'in' ? mail.from : '') : '';
  _evtCtxSelFull = selection;
  _evtCtxSelText = selection.trim().slice(0, mostKept);
  [_zvCtxImgSrc, _zvCtxLinkHref] = [picture, link];
}

export interface AccountRef {
  id: string;
  /** May be empty. */
  name: string;
}

/** The record on screen: the one of its own page, or the one that the Deep Dive is at. */
function shownRecord(): { type: string; id: string; record: Partial<AnyRecord> } | null {
  if (shownPanel() === 'deepdive') {
    const { entityType: type, companyId: id, record = {} } = on._ddState;
    return id ? { type, id, record } : null;
  }
  const page = on._entityDetailState;
  return page && page.scope !== 'room' && page.mountEl?.checkVisibility() ? page : null;
}

/** The account of the mail that was pressed, else of the record or the mail that is on screen. What was left open elsewhere doesn't count. */
export function _selCtxAccount(): AccountRef | null {
  const open = mail ?? (shownPanel() === 'inbox' ? on._inboxOpenMsgObj : null);
  const companyId = open && on._inboxMsgCompanyId(open);
  if (companyId) return { id: companyId, name: on._zvFiledAcctName({ companyId }) };
  const shown = shownRecord();
  if (!shown) return null;
  const { type, id, record } = shown;
  if (isAccount(type)) return { id, name: firstText(record, 'companyName', 'name') };
  const account = firstText(record, 'companyId', 'partnerId');
  return account ? { id: account, name: firstText(record, 'company', 'companyName') } : null;
}
