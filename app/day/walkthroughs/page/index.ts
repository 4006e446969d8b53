import { on } from '#core/page/handlers.ts';

// A first start is greeted once its first page stands.
addEventListener('load', () =>
  setTimeout(() => {
    void on._maybeStartTour();
    if (!on._zvWinFrame && !on._zvInboxFrame && !on._zvSplitFrame) on._zvSetupWhenFree(0);
  }, 600),
);
