export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The daily digest of what readers did: whether it is sent, at which hour, of whose zones, and to whom beside the user. */
    zoneDigestEnabled: boolean;
    zoneDigestHour: number;
    zoneDigestScope: 'all' | 'assigned';
    zoneDigestEmails: string;
    /** Whether the AI writes its reads of zones without being asked. */
    zoneReadsAuto: boolean;
    /** Whoever holds this address answers readers as the user; and when it was obtained. */
    agentConsoleUrl: string;
    agentConsoleAt: string;
    /** When the zones' pictures were last tidied. */
    zmSweep: { lastRunMs?: number };
  }
}
