export interface AgentSettings {
  /** While the agents are off every run is a dry run, and what they proposed can't be approved. */
  enabled?: boolean;
  /** By kind: `auto` carries a proposal out at once, `off` proposes none; anything else asks. */
  policies?: { [kind: string]: string };
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    qvl: AgentSettings;
  }
}
