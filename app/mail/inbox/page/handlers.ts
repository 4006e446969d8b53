export { _msgConvoBodyHtml } from './conversation.ts';
