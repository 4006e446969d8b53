import { expose } from '#core/page/handlers.ts';
import './dashboard.css';
import * as names from './names.ts';

type Own = typeof names;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(names);

export { openTeam } from './screen.ts';
