import { expose } from '#core/page/handlers.ts';
import * as inside from './inside.ts';
import './owner-console.css';

export { loadOwnerDashboard } from './console/dashboard.ts';

type Own = typeof inside;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(inside);
