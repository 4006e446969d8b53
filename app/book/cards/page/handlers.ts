export { _zvDeepEnrich, _zvSetCompanyUrl } from './suggestions/company.ts';
export { _zvGuessEmail, _zvGuessEmailSave, _zvLinkCompanyFromText } from './suggestions/contact.ts';
export { _zvNaCache, _zvNaSharedCtx } from './suggestions/context.ts';
export { _zvNaDismiss, _zvSuggestRefreshAll } from './suggestions/dismissed.ts';
export { _zvRunPromptChip } from './suggestions/run-prompt.ts';
export { _zvLiFind } from './suggestions/suggest.ts';
