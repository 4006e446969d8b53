import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({
  tab: 'integrations',
  sub: 'email',
  label: 'Mail accounts',
  also: 'email mailbox change password gmail outlook imap smtp connect',
  first: true,
  icon: 'mail',
  open: async (place) => (await import('./accounts/index.ts')).openAccounts(place),
});
