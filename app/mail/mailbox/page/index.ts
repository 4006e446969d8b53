import { settingsCard } from '#core/page/settings-cards.ts';
import { comesLater } from '#core/page/whole-page.ts';
import type * as handlers from './handlers.ts';

settingsCard({
  tab: 'integrations',
  sub: 'email',
  label: 'Mail accounts',
  icon: 'mail',
  open: async (place) => (await import('./accounts/index.ts')).openAccounts(place),
});
comesLater<typeof handlers>({
  _ehPictures: 1,
  _ehToggle: 1,
  _ehOpen: 1,
  _ZV_MAIL_BANNER: 1,
  _zvMailStripBanner: 1,
  _zvMailTrimQuote: 1,
  _zvMailAddrOf: 1,
  _zvMailHeaderName: 1,
  _zvMailIsCorrespondence: 1,
  _zvMailIsMine: 1,
  _zvMailThreadDetailHtml: 1,
  _zvMailThreadKey: 1,
  _zvMailThreads: 1,
});
