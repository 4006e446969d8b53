import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';

panel({ key: 'walkthrough', label: 'Walkthrough', icon: 'steps', within: () => 'summary', open: (place) => on._zvsStageOpen(place) });
