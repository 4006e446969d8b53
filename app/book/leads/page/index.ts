import { on } from '#core/page/handlers.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({ tab: 'automations', label: 'Lead scoring', icon: 'leads', open: (place) => on._lsOpen(place) });
