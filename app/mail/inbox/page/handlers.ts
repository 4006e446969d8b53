export { _zvCfgCache, _zvCfgEnsure } from './config.ts';
export { _msgConvoBodyHtml } from './conversation.ts';
