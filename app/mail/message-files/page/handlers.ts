export {
  _tplManage,
  generateDetailEmail,
  generateOneEmail,
  onContactsTemplateChange,
  openGenerator as _tplGenerateFor,
  populateContactsTemplates,
} from './generate.ts';
export { _showEmlModal, openEmlInMail, viewEmlPreview, viewEmlSource } from './stored-message.ts';
