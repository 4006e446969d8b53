import { capital } from '#core/shared/capital.ts';

/** A kind of activity, as the user's settings list them. */
export interface ActivityType {
  key: string;
  label: string;
  /** A key of the icon set. */
  icon?: string;
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    activityTypes?: ActivityType[];
  }
}

/** Stand until the user has a list of their own. */
export const DEFAULT_ACTIVITY_TYPES: readonly ActivityType[] = [
  { key: 'task', label: 'Task', icon: 'task' },
  { key: 'call', label: 'Call', icon: 'phone' },
  { key: 'meeting', label: 'Meeting', icon: 'calendar' },
  { key: 'online_meeting', label: 'Online meeting', icon: 'video' },
  { key: 'demo', label: 'Demo', icon: 'monitor' },
  { key: 'onsite', label: 'Site visit', icon: 'place' },
  { key: 'internal_meeting', label: 'Internal meeting', icon: 'users' },
  { key: 'email', label: 'Email', icon: 'mail' },
  { key: 'follow_up', label: 'Follow-up', icon: 'clock' },
];

/** The types to offer and to look labels up in; `own` is the user's list, which may be empty or not read yet. */
export function typesFrom(own: readonly ActivityType[] | undefined): readonly ActivityType[] {
  return own?.length ? own : DEFAULT_ACTIVITY_TYPES;
}

/** Whether an activity of this type has a place on the calendar. */
export function _isMeetingType(key: string): boolean {
  return /meet|demo|on.?site|visit/i.test(key);
}

/** A key in words: `intro_call` reads "Intro call". */
export function wordsOf(key: string): string {
  const words = key.replaceAll('_', ' ');
  return capital(words).replace(/^Linkedin\b/, 'LinkedIn');
}

/** What an activity of this type is called; `own` is the user's list. */
export function typeLabel(key: string, own?: readonly ActivityType[]): string {
  return typesFrom(own).find((type) => type.key === key)?.label || wordsOf(key);
}
