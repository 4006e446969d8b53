import { panel } from '#core/page/panels.ts';
import { openHome } from './home.ts';
import './home.css';

panel({ key: 'summary', label: 'Dashboard', icon: 'dashboard', open: openHome });
