import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';

const manager: Loader<typeof import('./addresses/manager.ts')> = loader(() => import('./addresses/manager.ts'));
const ofAddresses = [
  '_contactEmailAdd',
  '_contactEmailGenerate',
  '_contactEmailMark',
  '_contactEmailsClose',
  '_contactEmailsModal',
  '_contactEmailsRender',
] as const;

type Addresses = LaterOf<typeof manager, (typeof ofAddresses)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Addresses {}
}
expose(later(manager, ofAddresses));
