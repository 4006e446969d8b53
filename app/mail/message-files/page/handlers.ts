export { _emailSendsToNotes, _isEmailNote, getSeqGroup } from '../shared/timeline.ts';
export {
  _tplManage,
  generateDetailEmail,
  generateOneEmail,
  onContactsTemplateChange,
  openGenerator as _tplGenerateFor,
  populateContactsTemplates,
} from './generate.ts';
export { _showEmlModal, openEmlInMail, viewEmlPreview, viewEmlSource } from './stored-message.ts';
export {
  _fetchEmailNotesForCompany,
  _fetchEmailNotesForContact,
  _logStatusEvent,
  _pullNoteContacts,
  addContactNote,
  deleteCompanyNote,
  deleteContactNote,
  loadCompanyNotesRollup,
  refreshContactNotes,
  refreshContactNotes as loadCompanyNotes,
  refreshContactNotes as loadContactNotes,
  refreshContactNotes as refreshCompanyNotes,
  renderCompanyNotesLog,
  renderCompanyNotesRollup,
  renderContactNotesLog,
  setCompanyNotesFilter,
  setCoNotesFilter,
  setNotesFilter,
  toggleNoteExpanded,
} from './timeline.ts';
