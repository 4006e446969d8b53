declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The setup guide was started on this install. */
    tourSeen: boolean;
    /** The user was asked for their line of work, and named none. */
    setupPackSkipped: boolean;
  }
}

export const guideRequest = 'I just installed zovira. Walk me through setting it up.';
