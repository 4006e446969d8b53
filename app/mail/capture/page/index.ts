import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import './capture.css';
import './clips-card.ts';

panel({ key: 'clips', label: 'Clips', icon: 'bookmark', tables: ['clip'], open: (place) => on._clipsOpen(place) });
