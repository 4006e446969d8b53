import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import './state.ts';

panel({ key: 'lists', label: 'Lists', icon: 'list', tables: ['list'], open: () => on._listsPanelLoad() });
