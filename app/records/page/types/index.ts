import { expose } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { readRegistered } from '../fields/registered.ts';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
panel({ key: 'entity-types', label: 'Entity types', icon: 'layers', open: async (place) => (await import('./screen.ts')).openTypes(place) });
requestIdleCallback(() => void readRegistered());
