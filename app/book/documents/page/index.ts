import { on } from '#core/page/handlers.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({ tab: 'data', sub: 'storage', label: 'Documents folder', icon: 'folder', open: (place) => on._vaultCardOpen(place) });
