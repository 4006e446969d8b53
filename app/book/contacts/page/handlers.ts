export { _firstNameCanon as _zvNickCanon } from '../shared/first-names.ts';
export { _edCoCreateGo } from './account-for-contact.ts';
export {
  _coAddContact,
  _newContactCompanyAutocomplete,
  _newContactInfer,
  _pickNewContactCompany,
  openNewContactModal,
  openNewLeadModal,
} from './add/new-person.ts';
export { _entityAddContact } from './add/open.ts';
export { _ecPickBack, _ecPickHave, _ecPickLink, _ecPickSearch, _ecPickSeq, _ecPickT } from './add/pick.ts';
export { filterContactList, toggleCompanyContactsExpand } from './card/contacts-card.ts';
export { _entitySeqCache } from './card/directory.ts';
export { _entityContactMenu, _setPrimaryContact } from './card/menu.ts';
export { _contactsNarrowToggle } from './card/narrow.ts';
export { _zvTlContactMail } from './card/person-row.ts';
export { _entityContactsDeleteSelected, _entityDeleteContact, _entityUnlinkContact } from './card/remove.ts';
export {
  _entityContactsOnCheck,
  _entityContactsTickAll,
  _entityEngageCard,
  _entitySelectedContactEmails,
  _zvCselCount,
  _zvCselHas,
  _zvCselLabel,
  _zvCselNoAddress,
  _zvCselSync,
  _zvEngEnrollLabel,
} from './card/ticks.ts';
export { _ctFieldsCandidates, _ctFieldsManageSave } from './details/choice.ts';
// The card's form and the contact's data are saved by one function.
export { _ctDetailsSave, _ctDetailsSave as saveContactExtraData, _ctExtraRows } from './details/form.ts';
export { _ctMoveBrand, _ctMoveCreateFromDomain, _ctMoveDo, _ctMoveDom, _ctMoveOpen, _ctMoveSearch } from './details/move.ts';
export {
  _hideField,
  _hideHint,
  _hideMode,
  _resetHideUI,
  _wireHide,
  saveCompanyHiddenFields,
  saveHiddenFields,
  toggleHideFields,
  unhideField,
} from './details/hide-fields.ts';
export { addCustomField } from './details/own-fields.ts';
export { _ctFindLinkedIn } from './details/reach.ts';
export { _ctDetailsMenu, _renderContactMeta, renderContactViewMode, toggleContactEdit } from './details/section.ts';
export { _autoExtractContactsFromNote, _execFindOpen, _foundPeopleHtml, _foundPeopleIn, _foundPersonAdd } from './found-people.ts';
export { _zvContactPhoto, _zvContactPicture } from './photo/photos.ts';
export { _zvContactPhotoDecorate } from './photo/spots.ts';
export { _ctV } from './details/values.ts';
export { _resolveCompanyRef, drillBack, openEntity } from './open.ts';
export { toggleOptOut } from './opt-out.ts';
export {
  _companyContactsEngage,
  enrollCompanyContacts,
  _ceFromAcctFill,
  loadContactUpcomingSteps,
  loadCompanyEnrollSequences,
  loadSequencesForEnroll,
  onContactCheckChange,
  renderCallBookedButton,
  renderCompanyStats,
  renderContactSequence,
  renderSequenceDropdown,
  selectedContactEmails,
  showEmailSelected,
  showEnrollSelected,
} from './outreach/card.ts';
export { _runScriptSync, bulkUnenrollSelected, pauseContactSequence, toggleCallBooked, updateContactStatus } from './outreach/status.ts';
export { showLinkedIn, showLinkedInFromContact } from './linkedin/card.ts';
export { CONTACT_CORE_FIELDS } from '../shared/core-fields.ts';
export { _zvLiBranch, _zvLiCopy, _zvLiCount, _zvLiOpen, _zvLiReset, _zvLiSaveTpl, _zvLiTone } from './linkedin/message.ts';
export { _ZV_LI_BRANCH_LBL, _zvLiFill, _zvLiKnown, _zvLiVals } from '../shared/linkedin-message.ts';
