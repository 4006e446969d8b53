/** What the second half brings can be called from the start; the build reads the names from each feature's `handlers.ts`. */
import names from 'virtual:second-half-names';
import { announce } from './handlers.ts';
import { comesInTwo, completePage } from './whole-page.ts';

const longestWaitMs = 200;

/** Resolves once what is drawn by now shows. A window that nobody sees draws nothing, and doesn't wait for long. */
function frameShown(): Promise<void> {
  return new Promise((shown) => {
    requestAnimationFrame(() => setTimeout(shown));
    setTimeout(shown, longestWaitMs);
  });
}

comesInTwo(async () => {
  // To run so much code takes longer than the first screen, which calls some of it.
  await frameShown();
  await import('./second-halves.ts');
});
announce(names, completePage);
