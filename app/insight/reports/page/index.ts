import { on } from '#core/page/handlers.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({ tab: 'look', label: 'Brand kits', icon: 'palette', open: (place) => on.openBrandKits(place) });
