import { service, type Service } from '#core/server/feature.ts';
import type { Wall } from './wall.ts';

export type { SideOf } from './wall.ts';
/** The wall between work and life, for companies and what hangs off them; its rules stand in `shared/wall.ts`. */
export const wall: Service<Wall> = service('the wall between work and life');
