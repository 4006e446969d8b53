export { _firstNameCanon as _zvNickCanon } from '../shared/first-names.ts';
export { _edCoCreateGo } from './account-for-contact.ts';
export { _coAddContact, _entityAddContact } from './add/open.ts';
export { _ecPickHave, _ecPickLink, _ecPickSearch, _ecPickSeq, _ecPickT } from './add/pick.ts';
export { _contactEmailAdd, _contactEmailGenerate, _contactEmailMark, _contactEmailsClose, _contactEmailsModal, _contactEmailsRender } from './addresses/manager.ts';
export { _entityContactObjs, _entitySeqCache } from './card/directory.ts';
export { _entityContactMenu, _setPrimaryContact } from './card/menu.ts';
export { _entityContactsDeleteSelected, _entityDeleteContact, _entityUnlinkContact } from './card/remove.ts';
export {
  _entityContactsOnCheck, _entityContactsTickAll, _entityEngageCard, _entitySelectedContactEmails, _zvCselCount, _zvCselHas, _zvCselLabel, _zvCselSync,
} from './card/ticks.ts';
