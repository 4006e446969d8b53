import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import { _CFG_SUBS } from './subs.ts';

const frame: Loader<typeof import('./frame.ts')> = loader(() => import('./frame.ts'));
const form: Loader<typeof import('./form.ts')> = loader(() => import('./form.ts'));
const identity: Loader<typeof import('./own/identity.ts')> = loader(() => import('./own/identity.ts'));
const photo: Loader<typeof import('./own/photo.ts')> = loader(() => import('./own/photo.ts'));
const names = ['switchConfigTab', '_cfgSub', '_cfgSubRender'] as const;
type Loaded = LaterOf<typeof frame, (typeof names)[number]> &
  LaterOf<typeof form, '_cfgRead' | '_cfgSave' | '_cfgShown' | '_cfgStore'> &
  LaterOf<typeof identity, '_loadIdentityIntoSettings'> &
  LaterOf<typeof photo, '_wrAvatarPick'>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Loaded {
    readonly _CFG_SUBS: typeof _CFG_SUBS;
  }
}
expose({
  ...later(frame, names),
  ...later(form, ['_cfgRead', '_cfgSave', '_cfgShown', '_cfgStore']),
  ...later(identity, ['_loadIdentityIntoSettings']),
  // The team's board offers it too.
  ...later(photo, ['_wrAvatarPick']),
  _CFG_SUBS,
});

panel({ key: 'config', label: 'Settings', icon: 'settings', open: async (place) => (await frame()).openSettings(place) });
settingsCard({
  tab: 'me',
  label: 'My Info',
  also: 'profile account name photo phone title',
  first: true,
  icon: 'user',
  open: async (place) => (await import('./own/card.ts')).openOwn(place),
});
settingsCard({
  tab: 'backup',
  label: 'Exports',
  also: 'download excel csv data',
  icon: 'upload',
  open: async (place) => (await import('./exports.ts')).openExports(place),
});
settingsCard({
  tab: 'system',
  label: 'About zovira',
  also: 'version updates',
  icon: 'info',
  open: async (place) => (await import('./system.ts')).openSystem(place),
});
settingsCard({
  tab: 'integrations',
  sub: 'advanced',
  label: 'Keys, audits and digests',
  also: 'apollo census pagespeed website audits',
  first: true,
  icon: 'settings',
  open: async (place) => (await import('./main-form.ts')).openMainForm(place),
});
settingsCard({
  tab: 'data',
  sub: 'storage',
  label: 'Storage',
  first: true,
  icon: 'save',
  open: async (place) => (await import('./storage/card.ts')).openStorage(place),
});
