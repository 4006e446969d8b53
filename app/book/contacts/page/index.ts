import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';
import { comesLater } from '#core/page/whole-page.ts';
import type * as handlers from './handlers.ts';

const manager: Loader<typeof import('./addresses/manager.ts')> = loader(() => import('./addresses/manager.ts'));
const ofAddresses = [
  '_contactEmailAdd',
  '_contactEmailGenerate',
  '_contactEmailMark',
  '_contactEmailsClose',
  '_contactEmailsModal',
  '_contactEmailsRender',
] as const;

type Addresses = LaterOf<typeof manager, (typeof ofAddresses)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Addresses {}
}
expose(later(manager, ofAddresses));
comesLater<typeof handlers>({
  _zvNickCanon: 1,
  _edCoCreateGo: 1,
  _coAddContact: 1,
  _entityAddContact: 1,
  _ecPickBack: 1,
  _ecPickLink: 1,
  _ecPickSearch: 1,
  _entityContactMenu: 1,
  _setPrimaryContact: 1,
  _zvTlContactMail: 1,
  _entityContactsDeleteSelected: 1,
  _entityDeleteContact: 1,
  _entityUnlinkContact: 1,
  _entityContactsOnCheck: 1,
  _entityContactsTickAll: 1,
  _entityEngageCard: 1,
  _entitySelectedContactEmails: 1,
  _zvCselCount: 1,
  _zvCselHas: 1,
  _zvCselLabel: 1,
  _zvCselSync: 1,
  _ctFieldsCandidates: 1,
  _ctFieldsManageSave: 1,
  _ctDetailsSave: 1,
  _ctExtraRows: 1,
  _ctMoveCreateFromDomain: 1,
  _ctMoveDo: 1,
  _ctMoveOpen: 1,
  _ctMoveSearch: 1,
  _ctFindLinkedIn: 1,
  _ctDetailsMenu: 1,
  _autoExtractContactsFromNote: 1,
  _zvContactPhoto: 1,
  _zvContactPicture: 1,
  _zvContactPhotoDecorate: 1,
  _ctV: 1,
  openEntity: 1,
  openNewContactModal: 1,
  toggleOptOut: 1,
  _zvLiBranch: 1,
  _zvLiCopy: 1,
  _zvLiCount: 1,
  _zvLiOpen: 1,
  _zvLiReset: 1,
  _zvLiSaveTpl: 1,
  _zvLiTone: 1,
  _zvLiFill: 1,
  _zvLiKnown: 1,
  _zvLiVals: 1,
});
