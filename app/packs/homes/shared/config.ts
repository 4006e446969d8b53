/** A feed of listings, with the credential that its provider asks for. */
export interface ListingFeed {
  id: string;
  provider?: string;
  label?: string;
  baseUrl?: string;
  clientId?: string;
  secret?: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    mlsFeeds: ListingFeed[];
    /** The contact that the user chose as themselves; the one with their address when absent. */
    agentContactId: string;
  }
}
