/** What the second half brings can be called from the start; the build reads the names from each feature's `handlers.ts`. */
import names from 'virtual:second-half-names';
import { announce } from './handlers.ts';
import { comesInTwo, completePage } from './whole-page.ts';

comesInTwo(() => import('./second-halves.ts'));
announce(names, completePage);
