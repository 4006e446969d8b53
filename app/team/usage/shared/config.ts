import type { Config } from '#core/shared/config.ts';

/** A person whose AI use is counted with keys of their own. */
export interface UsageUser {
  name: string;
  openaiKey?: string;
  anthropicKey?: string;
  googleKey?: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    usageUsers: UsageUser[];
    /** False keeps usage reports and events on this computer. */
    telemetry: boolean;
    statMiles: number;
    /** When this install first told of itself. */
    registeredAt: string;
    /** The install that it came from. */
    referredBy: string;
  }
}

export function _telemetryOn({ telemetry }: Config): boolean {
  return telemetry !== false;
}
