import { expose, later, loader, type LaterOf, type Loader } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

panel({
  key: 'company-hub',
  label: 'Mobile log',
  icon: 'phonedevice',
  tables: ['mobile_action', 'mobile_conflict', 'note'],
  open: async (place) => (await import('./log.ts')).openLog(place),
});
settingsCard({
  tab: 'system',
  label: 'Phone & LAN sync',
  icon: 'phonedevice',
  open: async (place) => (await import('./card.ts')).openCard(place),
});

const codes: Loader<typeof import('./qr.ts')> = loader(() => import('./qr.ts'));
declare module '#core/page/handlers.ts' {
  interface Handlers extends LaterOf<typeof codes, '_lanQrLib' | '_epSignInQr'> {}
}
expose(later(codes, ['_lanQrLib', '_epSignInQr']));
