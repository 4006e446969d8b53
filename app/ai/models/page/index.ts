import { comesLater } from '#core/page/whole-page.ts';
import './analysis/state.ts';
import type * as handlers from './handlers.ts';

comesLater<typeof handlers>({
  _aiaEmailCopy: 1,
  _aiaEmailDownload: 1,
  _aiaEmailOpen: 1,
  _aiaEmailResolveTo: 1,
  _aiaEmailSend: 1,
  _aiaEmailText: 1,
  _aiaEnrichScan: 1,
  _aiaResolvePrompt: 1,
  _aiaRunKey: 1,
  _aiaLoadActions: 1,
  _aiaPaneHtml: 1,
  _aiaRunCardHtml: 1,
  _aiaSelect: 1,
  _aiaRun: 1,
  _aiaRunAll: 1,
  _aiaRunCompetitor: 1,
  _aiaMenu: 1,
});
