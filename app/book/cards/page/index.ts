import { comesLater } from '#core/page/whole-page.ts';
import type * as handlers from './handlers.ts';

comesLater<typeof handlers>({
  _zvDeepEnrich: 1,
  _zvSetCompanyUrl: 1,
  _zvGuessEmail: 1,
  _zvGuessEmailSave: 1,
  _zvLinkCompanyFromText: 1,
  _zvNaSharedCtx: 1,
  _zvNaDismiss: 1,
  _zvSuggestRefreshAll: 1,
  _zvRunPromptChip: 1,
  _zvLiFind: 1,
});
