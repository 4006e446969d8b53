import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

panel({ key: 'calls', label: 'Calls', icon: 'phone', tables: ['transcript'], open: (place) => on._callsOpen(place) });
settingsCard({ tab: 'me', label: 'Meetings', icon: 'mic', open: (place) => on._meetSettingsOpen(place) });
