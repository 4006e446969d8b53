import type { NavItem } from './nav-item.ts';

/** The menus of a new install. */
export const defaultItems: readonly Readonly<NavItem>[] = [
  { id: 'summary', label: 'Dashboard', icon: 'dashboard', bar: 'top' },
  { id: 'inbox', label: 'Inbox', icon: 'inbox', bar: 'top' },
  { id: 'qvl', label: 'Waiting on you', icon: 'check', bar: 'top' },
  { id: 'calendar', label: 'Calendar', icon: 'calendar', bar: 'top', topbar: true, hidden: true },
  { id: 'calls', label: 'Calls', icon: 'phone', bar: 'top', topbar: true, hidden: true },
  { id: 'clips', label: 'Clips', icon: 'bookmark', bar: 'top', topbar: true, hidden: true },
  { id: 'geomap', label: 'Mapper', icon: 'map', bar: 'top', topbar: true, hidden: true },
  { id: 'support', label: 'Support', icon: 'help', bar: 'top', topbar: true, hidden: true },
  { id: 'companies', label: 'Companies', icon: 'building', bar: 'left', hiddenLife: true },
  { id: 'allcontacts', label: 'Contacts', icon: 'users', bar: 'left' },
  { id: 'opportunities', label: 'Opportunities', icon: 'handshake', bar: 'left', hiddenLife: true },
  { id: 'pipeline', label: 'Pipeline', icon: 'columns', bar: 'left', hiddenLife: true },
  { id: 'deepdive', label: 'Deep Dive', icon: 'layers', bar: 'left', hiddenLife: true },
  { id: 'custom:lead', label: 'Leads', icon: 'leads', bar: 'left', hiddenLife: true },
  { id: 'custom:partner', label: 'Partners', icon: 'link', bar: 'left', hiddenLife: true },
  { id: 'places', label: 'Places', icon: 'store', bar: 'left', hiddenWork: true },
  { id: 'bills', label: 'Bills', icon: 'receipt', bar: 'left', hiddenWork: true },
  { id: 'line-work', type: 'divider', bar: 'left' },
  { id: 'activities', label: 'Activities', icon: 'activity', bar: 'left' },
  { id: 'sequences', label: 'Sequences', icon: 'steps', bar: 'left', hiddenLife: true },
  { id: 'scheduled', label: 'Scheduled', icon: 'clock', bar: 'left', hiddenLife: true },
  { id: 'agents', label: 'Agents', icon: 'sparkle', bar: 'left', hiddenLife: true },
  { id: 'line-shelf', type: 'divider', bar: 'left' },
  { id: 'custom:product', label: 'Products', icon: 'package', bar: 'left', hiddenLife: true },
  { id: 'documents', label: 'Files', icon: 'text', bar: 'left' },
  { id: 'shared-accounts', label: 'Shares', icon: 'share', bar: 'left', hiddenLife: true },
  { id: 'team', label: 'Team', icon: 'trophy', bar: 'left', hidden: true, hiddenLife: true },
  { id: 'privacy', label: 'Privacy', icon: 'shield', bar: 'footer' },
  { id: 'connections', label: 'Connections', icon: 'link', bar: 'footer' },
  { id: 'config', label: 'Settings', icon: 'settings', bar: 'footer' },
];

/** Items whose page goes by another name. */
const pageOf: Record<string, string> = { calendar: 'activities', contacts: 'companies', dashboard: 'summary', email: 'inbox' };

export function _navResolvePanelId(id: string): string {
  return pageOf[id] ?? id;
}

export function defaultLabel(id: string): string | undefined {
  return defaultItems.find((item) => item.id === id)?.label;
}
