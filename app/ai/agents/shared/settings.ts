import { route, type Route } from '#core/shared/route.ts';

export interface AgentSettings {
  /** While the agents are off every run is a dry run, and what they proposed can't be approved. */
  enabled: boolean;
  /** When they were first turned on. */
  enabledAt?: string;
  /** The local hour of the daily run. */
  hour: number;
  /** Minutes without the user's activity before an idle run. */
  idleMin: number;
  /** The AI calls that one run may make; 0 sets no limit. */
  budget: number;
  /** People's names, addresses and numbers are masked in what goes to a cloud model. */
  mask: boolean;
  /** By kind: `auto` carries a proposal out at once, `off` proposes none; anything else asks. */
  policies: { [kind: string]: string };
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    qvl: Partial<AgentSettings>;
  }
}

export const defaultSettings: AgentSettings = { enabled: false, hour: 5, idleMin: 20, budget: 40, mask: true, policies: {} };
export const ranges = { hour: [0, 23], idleMin: [5, 240], budget: [0, 500] } as const;

/** A typed number as it is saved: within its range, and for none the idle minutes' default, else 0. */
export function readSetting(name: keyof typeof ranges, typed: string): number {
  const [least, most] = ranges[name];
  return Math.min(most, Math.max(least, Number.parseInt(typed, 10) || (name === 'idleMin' ? defaultSettings.idleMin : 0)));
}

export type SettingsPatch = { [Key in Exclude<keyof AgentSettings, 'enabledAt'>]?: AgentSettings[Key] | undefined };
export const saveAgentSettings: Route<SettingsPatch, { ok: true; settings: AgentSettings }> = route('POST', '/api/qvl/settings');
