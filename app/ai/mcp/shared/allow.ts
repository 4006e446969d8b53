import type { Config } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';

/** The mark of every request that is made for an outside assistant. */
export const outsideMark = 'mcp';

export interface Group {
  label: string;
  note: string;
  /** What the switch lets through: the assistant's tools, and the paths that do the same work when they are posted to. */
  tools: string[];
  paths: string[];
}
export type GroupKey = 'delete' | 'automations' | 'zones';

/** What an outside assistant may do only once the user has switched it on. */
export const GROUPS: Record<GroupKey, Group> = {
  delete: {
    label: 'Delete records',
    note: 'Deletes are permanent: there is no undo.',
    tools: ['delete_record'],
    paths: ['/api/entity-delete', '/api/note-delete', '/api/dupes/merge', '/api/contact/merge', '/api/inbox/delete'],
  },
  automations: {
    label: 'Try and turn on automations',
    note: 'From the ready-made recipes. One that is on acts by itself, and may send mail.',
    tools: ['try_automation_recipe', 'turn_on_automation'],
    paths: ['/api/automations', '/api/start/automations/build'],
  },
  zones: {
    label: 'Set up, update and take down zones',
    note: 'A zone is a page that people outside this computer open, and setting one up can email them.',
    tools: ['set_up_zone', 'update_zone', 'take_down_zone'],
    paths: [
      '/api/work-zone/setup',
      '/api/work-zone/share',
      '/api/partner-zone/setup',
      '/api/work-zone/publish',
      '/api/work-zone/unpublish',
      '/api/room/auto-refresh',
      '/api/room/unpublish',
    ],
  },
};
export const groupKeys = Object.keys(GROUPS) as GroupKey[];
export const GATED: string[] = groupKeys.flatMap((key) => GROUPS[key].tools);

export function groupOf(tool: string): GroupKey | '' {
  return groupKeys.find((key) => GROUPS[key].tools.includes(tool)) ?? '';
}

export function isOn({ mcpAllow }: Config, key: GroupKey): boolean {
  return mcpAllow?.[key] === true;
}

export function allowed(config: Config, tool: string): boolean {
  const key = groupOf(tool);
  return !key || isOn(config, key);
}

/** What the assistant reads when it tries what is switched off. */
export function switchedOff(key: GroupKey): string {
  return `“${GROUPS[key].label}” is switched off for Claude Desktop. Only the user can turn it on, in zovira under Connections.`;
}

export type GroupState = Omit<Group, 'paths'> & { key: GroupKey; on: boolean };

export function state(config: Config): GroupState[] {
  return groupKeys.map((key) => ({
    key,
    label: GROUPS[key].label,
    note: GROUPS[key].note,
    tools: GROUPS[key].tools,
    on: isOn(config, key),
  }));
}

export const allowList: Route<object, { ok: true; groups: GroupState[] }> = route('GET', '/api/mcp/allow');
export const setAllowed: Route<{ key: string; on?: unknown }, { ok: true; groups: GroupState[] }> = route('POST', '/api/mcp/allow');
