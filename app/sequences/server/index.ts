import { provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import { statusEffects } from './door.ts';
import { makeStatusEffects, type StatusWatch } from './status-effects.ts';

const statusWatch: Service<StatusWatch> = service('the watch over statuses');

export const sequences: ServerFeature = {
  services: [provide(statusWatch, makeStatusEffects), provide(statusEffects, ({ use }) => use(statusWatch))],
  tables: { unaudited: ['scheduled_email'] },
  onWrite: (write, { use }) => use(statusWatch).noteWrite(write),
};
