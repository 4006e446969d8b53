import type { Html } from '#core/page/html.ts';
import type { Fields } from '#records/shared/first-text.ts';
import type { SharedRoom } from '#sharing/shared/share-routes.ts';
import type { LayoutEntry } from '../shared/layout.ts';

/** What the record page calls of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** Notes the cards that the user wrote, so that other pages can have them too. */
  _ccRegistrySyncFromLayout(type: string, layout: LayoutEntry[]): unknown;
  /** The fields that were added for all records of a built-in type. */
  _fmFields: { [type: string]: (string | { key: string })[] };
  /** Takes down what the window shows while files are dragged over it. */
  _zvDropOverlayReset(): unknown;
  /** The picture that was set for a contact; the page shows it once it is known. */
  _zvContactPicture(contactId: string): string | undefined;
  /** Open the page of a person or an account, where a feature has a page of its own for them. */
  openContact(id: string): unknown;
  openCompany(id: string): unknown;
  /** Opens the list in which fields are added to a type and hidden on its cards; `recordOnly` are those that only the open record has. */
  _ceFieldsOpen(state: { type: string; fields: string[]; hidden: Set<string>; recordOnly: string[]; fieldTypes: { [field: string]: string } }): unknown;
  /** The buttons that an event adds to the head of its details card. */
  _edtEventHeaderBtns(record: Fields): Html | string;
  /** Lets a competitor's record be researched; nothing on others. */
  _crResearchBtn(context: { type: string; id: string }): Html | '';
  /** What a type's events call the things on their cards. */
  _evWordsOf(type: string): { [word: string]: string } | undefined;
  _EV_CARD_WORD: { [section: string]: string };
  /** An installed pack has no use for this card. */
  _packHidesCard(section: string): boolean;
  /** Cards that are of use only where homes are sold, and whether that is so here. */
  _RE_PACK_CARDS: ReadonlySet<string>;
  _reZonesOn(): boolean;
  /** Draws a shared view into its place. */
  loadSharedRoom(roomId: string, mount?: HTMLElement): unknown;
  /** The content of a card in a shared view. */
  _roomSectionBody(type: string, context: object): Html | '';
  /** The place in which a shared view is drawn. */
  _roomMountFor(roomId: string): HTMLElement | null;
  /** The shared views of a record; never fails. */
  _shareResolveRooms(id: string, record?: Fields): Promise<SharedRoom[]>;
  /** Opens the builder of a zone in a place of the page; what goes wrong is thrown as a sentence. */
  _roomOpen(entityId: string, entityType: string, options: { inline: true; mount: string; variant: string }): Promise<unknown>;
  /** Saves what was typed in the builder of a zone. */
  _rbDraftFlush(): unknown;
  /** Shows what the organization did around a record, in the place of its page for that. */
  _tsCorpHubFill(mount: HTMLElement): unknown;
  /** Shares a note into the views of its account that others see. */
  _shareEntityNote(noteId: string): unknown;
  /** Offers a record to a colleague. */
  openShareAccountModal(type: string, id: string, name: string): unknown;
  /** Makes a view of the record that a teammate or a partner shares. */
  _edCreateRoom(type: string, id: string, name: string): unknown;
  /** Walks through the publishing of an account's zone. */
  _zvZoneLaunch(companyId: string): unknown;
  _zvToContactsApp(type: string, id: string, name: string): unknown;
  /** Makes an element one that saves a record's card when it is pressed, and hands out the file when it is dragged. */
  _zvExportChip(element: HTMLElement, record: { type: string; id: string }): unknown;
  _mailCompose(mail: { to: string; subject: string; source: string; [option: string]: string }): unknown;
  /** Whether maps are switched on; while they are off no address leaves this computer. */
  _mkOn(): boolean;
  _mkPlace(elementId: string, address: string, options: { padLeft?: number; noZoom?: boolean }): unknown;
  /** The people that the composer knows, by their address. */
  _entityContactObjs: { [email: string]: { email: string; id: string; name: string; firstName: string } };
  _openEntityEngageModal(mode: 'email', to: string[], roomId?: string): unknown;
  /** The user's own addresses, the first one before all others. */
  _inboxMeEmails: string[];
  _zvPeopleInfo: { [email: string]: { name?: string } | null };
  /** The mail that is being answered; null for a new one. */
  _zvReplyRef: { messageId?: string; references?: string } | null;
  /** What a company's notes come to, with a button that sums them up again. */
  _fmtNotesSummary(record: unknown, companyId: string, name: string, inDialog: boolean): Html | string;
  /** The records of the older contact and company pages. */
  currentContactDetail: Fields | null;
  currentCompany: Fields | null;
  /** The chat over the page. */
  _zvChatOpen(): unknown;
  _zvChatCtxSet(follow: boolean): unknown;
  _ZV_CHAT: { open?: boolean };
  /** Whether a record is shown to be read only. */
  _coRO(context: object): boolean;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;
