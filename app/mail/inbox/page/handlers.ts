export { _msgConvoBodyHtml } from './conversation.ts';
export * from './conversation/handlers.ts';
