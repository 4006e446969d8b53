import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

const manager: Loader<typeof import('./addresses/manager.ts')> = loader(() => import('./addresses/manager.ts'));
const ofAddresses = [
  '_contactEmailAdd',
  '_contactEmailGenerate',
  '_contactEmailMark',
  '_contactEmailsClose',
  '_contactEmailsModal',
  '_contactEmailsRender',
] as const;

const finder: Loader<typeof import('./find/window.ts')> = loader(() => import('./find/window.ts'));
const ofFinder = [
  '_zvFcAddFrom',
  '_zvFcAi',
  '_zvFcClaude',
  '_zvFcClose',
  '_zvFcImport',
  '_zvFcPreset',
  '_zvFcSearch',
  '_zvFcTab',
  '_zvFcTyped',
  '_zvFindContacts',
] as const;
const stamp: Loader<typeof import('./outreach/stamp-card.ts')> = loader(() => import('./outreach/stamp-card.ts'));

const finding = later(finder, ofFinder);
const _zvFc: FinderOperations = {
  tab: finding._zvFcTab,
  close: finding._zvFcClose,
  apolloImport: () => finding._zvFcImport(),
  ai: finding._zvFcAi,
  claude: finding._zvFcClaude,
  addFrom: finding._zvFcAddFrom,
};

type Addresses = LaterOf<typeof manager, (typeof ofAddresses)[number]>;
type Finder = LaterOf<typeof finder, (typeof ofFinder)[number]>;
type FinderOperations = Record<'tab' | 'close' | 'apolloImport' | 'ai' | 'claude' | 'addFrom', (key: string) => unknown>;
type Stamp = LaterOf<typeof stamp, 'migrateSequences'>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Addresses, Finder, Stamp {
    _zvFc: FinderOperations;
  }
}
expose({ ...later(manager, ofAddresses), ...finding, _zvFc, ...later(stamp, ['migrateSequences']) });

settingsCard({
  tab: 'data',
  sub: 'storage',
  label: 'Sequences on contacts',
  icon: 'steps',
  open: async (place) => (await stamp()).openStampCard(place),
});
