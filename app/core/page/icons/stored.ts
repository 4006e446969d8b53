import { escape, html, type Html, trusted } from '../html.ts';
import { on } from '../handlers.ts';
import { panelOf } from '../panels.ts';
import { _ICON_LIBRARY, icon, iconKeys, isIcon, type IconKey } from './icon.ts';

export { _ICON_LIBRARY };

/** What is known of a page or shortcut when its icon is drawn. */
export interface IconItem {
  id: string;
  icon?: string | undefined;
}

/** The icons of older records, which stored an emoji. */
export const _LEGACY_EMOJI_ICON: Record<string, IconKey> = {
  '🏢': 'building',
  '🏭': 'factory',
  '🏠': 'home',
  '🏪': 'store',
  '👥': 'users',
  '👤': 'user',
  '🤝': 'handshake',
  '💰': 'dollar',
  '💼': 'briefcase',
  '🎯': 'target',
  '📊': 'chart',
  '📈': 'trending',
  '📋': 'list',
  '📄': 'file',
  '📝': 'note',
  '📁': 'folder',
  '🗂️': 'folder',
  '📦': 'package',
  '📨': 'mail',
  '📬': 'inbox',
  '📧': 'mail',
  '📞': 'phone',
  '📅': 'calendar',
  '🗓️': 'calendar',
  '⏰': 'clock',
  '🔔': 'bell',
  '💬': 'message',
  '🔗': 'link',
  '🌐': 'globe',
  '📍': 'place',
  '🗺️': 'map',
  '🏷️': 'tag',
  '⭐': 'star',
  '🔖': 'bookmark',
  '🚀': 'rocket',
  '⚡': 'zap',
  '✨': 'sparkle',
  '💡': 'lightbulb',
  '🤖': 'agent',
  '🧩': 'puzzle',
  '⚙️': 'settings',
  '🔒': 'lock',
  '🔓': 'unlock',
  '🛡️': 'shield',
  '🔑': 'key',
  '📤': 'upload',
  '📥': 'download',
  '🔦': 'torch',
  '🎫': 'ticket',
  '🎓': 'school',
  '🚚': 'truck',
  '🔧': 'wrench',
  '🖥️': 'monitor',
};

export const _PANEL_DEFAULT_ICON: Record<string, IconKey> = {
  summary: 'dashboard',
  dashboard: 'dashboard',
  home: 'home',
  brief: 'sun',
  inbox: 'inbox',
  email: 'inbox',
  scheduled: 'clock',
  'auto-drafts': 'wand',
  companies: 'building',
  contacts: 'users',
  allcontacts: 'users',
  opportunities: 'handshake',
  realdeals: 'dollar',
  pipeline: 'trending',
  leads: 'leads',
  'custom:lead': 'leads',
  'custom:partner': 'link',
  activities: 'calendarday',
  sequences: 'steps',
  'followup-library': 'note',
  lists: 'list',
  clips: 'bookmark',
  reports: 'chart',
  widgets: 'puzzle',
  map: 'map',
  qvl: 'agent',
  'ai-activity': 'sparkle',
  output: 'package',
  lighthouse: 'torch',
  upload: 'import',
  connections: 'link',
  privacy: 'shield',
  config: 'settings',
  'shared-accounts': 'share',
  shared: 'share',
  chat: 'messages',
  organization: 'users',
  website: 'globe',
  matches: 'target',
  market: 'megaphone',
};

const pageEmoji: Record<string, string> = {
  summary: '📊',
  dashboard: '📊',
  companies: '🏢',
  contacts: '👥',
  allcontacts: '👥',
  opportunities: '💰',
  pipeline: '📈',
  realdeals: '🤝',
  scheduled: '📬',
  sequences: '⚡',
  'followup-library': '📝',
  lighthouse: '🔦',
  reports: '📑',
  widgets: '🧩',
  upload: '📤',
  config: '⚙️',
  'ai-activity': '🤖',
  'auto-drafts': '✍️',
  output: '📦',
  inbox: '📨',
  email: '📨',
};

/** The icon that a stored value means, when it means one. */
function known(value: string | undefined): IconKey | undefined {
  return isIcon(value) ? value : _LEGACY_EMOJI_ICON[value ?? ''];
}

/** The keys offered in pickers, in their order. */
export function _navIconKeys(): IconKey[] {
  return ['logo', ...iconKeys()];
}

export function _navIconSvg(key: string, size = 16): Html {
  return icon(isIcon(key) ? key : 'grid', size);
}

export function _navIconKey({ id, icon: stored }: IconItem): IconKey {
  // an older menu saved the rocket for the calendar
  if (id === 'activities' && (!stored || stored === 'rocket' || stored === 'calendar')) return 'calendarday';
  const ofType = id.startsWith('custom:') ? known(on._edtDef?.(id.slice('custom:'.length))?.icon) : undefined;
  return known(stored) ?? ofType ?? _PANEL_DEFAULT_ICON[id] ?? panelOf(id)?.icon ?? 'grid';
}

/** Draws a stored icon. A name that the set lacks is a missing icon, never a caption; an emoji that a user typed stays. */
export function _entityIconHtml(stored: string | null | undefined, size = 14): Html {
  const value = stored ?? '';
  if (known(value) || !value || /^[a-z0-9][\w-]*$/i.test(value))
    return html`<span class="in-line">${icon(known(value) ?? 'grid', size)}</span>`;
  return trusted(`<span style="font-size:${Number(size)}px;line-height:1">${escape(value)}</span>`);
}

/** The emoji of a page, where only text can be shown. */
export function _navIconFor(id: string, label = ''): string {
  if (id.startsWith('custom:')) return '🗂️';
  const name = label.toLowerCase();
  const named: [RegExp, string][] = [
    [/email|inbox/, '📨'],
    [/compan/, '🏢'],
    [/contact/, '👥'],
    [/deal|opportunit/, '💰'],
  ];
  return pageEmoji[id] ?? named.find(([words]) => words.test(name))?.[1] ?? '📄';
}
