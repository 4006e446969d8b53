/**
 * What stands on the Settings page. A feature adds its card from its `page/index.ts`; nothing else lists it:
 *
 *   settingsCard({ tab: 'security', label: 'App Lock', icon: 'lock', open: async (place) => (await import('./lock-card.ts')).openLock(place) });
 */
import type { Config } from '../shared/config.ts';
import type { IconKey } from './icons/icon.ts';

/** The tabs in their order. One is offered once a card stands on it. */
export const settingsTabs = {
  me: 'My Info',
  look: 'Appearance',
  integrations: 'Integrations',
  automations: 'Automations',
  security: 'Security',
  data: 'Data',
  backup: 'Export & backup',
  system: 'System',
} as const;
export type SettingsTab = keyof typeof settingsTabs;

/** The pages within a tab that has several, in their order. */
export const settingsSubs = {
  email: 'Email',
  calendar: 'Calendar',
  team: 'Team',
  crm: 'CRM',
  ai: 'AI',
  advanced: 'Advanced',
  entities: 'Entities & packs',
  storage: 'Storage',
} as const;
export type SettingsSub = keyof typeof settingsSubs;

export interface SettingsCard {
  tab: SettingsTab;
  sub?: SettingsSub;
  /** The name by which people find it. */
  label: string;
  /** Other words under which people look for it. */
  also?: string;
  icon: IconKey;
  /** Whether there is anything on it for this user. Find leads to no card that would not show. */
  isFor?(config: Config): boolean;
  /** What people come to its page for: it stands before the others. */
  first?: boolean;
  /** Draws one or more cards of the kit into its place, once each time Settings is opened. */
  open(place: HTMLElement): unknown;
  /** Called when the user comes back to its tab while Settings stays open. */
  shownAgain?(place: HTMLElement): unknown;
}

const added: SettingsCard[] = [];

export function settingsCard(card: SettingsCard): void {
  added.push(card);
}

export function settingsCards(): readonly SettingsCard[] {
  return added.toSorted((a, b) => Number(b.first ?? false) - Number(a.first ?? false));
}

/** Whether a person who is sent to this page of a tab finds anything there. */
export function hasSettings(sub: SettingsSub): boolean {
  return added.some((card) => card.sub === sub);
}
