import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';

panel({ key: 'engagement', label: 'Account engagement', icon: 'gauge', open: (place) => on._zvEngagementOpen(place) });
