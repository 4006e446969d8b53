import { panel } from '#core/page/panels.ts';

panel({ key: 'mail-accounts', label: 'Mail accounts', icon: 'mail', open: async (place) => (await import('./accounts/index.ts')).openAccounts(place) });
