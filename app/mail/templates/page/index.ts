import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';

panel({ key: 'followup-library', label: 'Templates', icon: 'text', tables: ['followup'], open: (place) => on._fuLibraryOpen(place) });
