declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The user's profile in Slack, which all their Work Zones show. */
    slackProfileUrl: string;
  }
}

/** The workspace and the user that a link to a Slack profile names; `url` is the link itself. */
export function slackOf(link: string | undefined = ''): { team: string; user: string } | undefined {
  const address = URL.parse(link.trim());
  if (address?.protocol !== 'https:' || !/(?:^|\.)slack\.com$/.test(address.hostname)) return undefined;
  const user = /\b[UW][A-Z\d]{6,}\b/.exec(address.pathname)?.[0];
  // A profile's own link names the workspace by its address alone.
  const team = /\b[TE][A-Z\d]{6,}\b/.exec(address.pathname)?.[0] ?? address.hostname.split('.')[0];
  return user && team ? { team, user } : undefined;
}
