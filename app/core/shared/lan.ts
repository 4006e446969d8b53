/** A phone page that was paired by its address. The token itself is never stored. */
export interface LanToken {
  id: string;
  label?: string;
  hash: string;
  expiresAt: string;
  lastSeenAt?: string;
}

export interface LanSync {
  enabled?: boolean;
  tokens?: LanToken[];
}

/** What the LAN door must know of a paired device. */
export interface Device {
  id: string;
  tokenHash: string;
  revokedAt?: string;
}

export interface Devices {
  devices?: Device[];
}

declare module './config.ts' {
  interface ConfigKeys {
    lanSync: LanSync;
    devices: Devices;
  }
}
