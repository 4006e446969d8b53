import { panel } from '#core/page/panels.ts';
import { openHome, refreshHome } from './home.ts';
import './home.css';

panel({ key: 'summary', label: 'Dashboard', icon: 'dashboard', open: openHome, tables: ['activity', 'company', 'contact', 'lead', 'email'], refresh: refreshHome });
