import type { ManagedAgent } from './listing-agents.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The contact that the user chose as themselves; the one with their address when absent. */
    agentContactId: string;
    /** Whose listings the user books as their own. */
    managedAgents: ManagedAgent[];
    /** The steps that every Rudi Zadu shows; the usual ones when absent. */
    buyingProcess: { key?: string; label?: string; blurb?: string }[];
    /** The sections with which a new Rudi Zadu begins. */
    buyerZoneTemplate: { blocks: object[]; savedAt: string };
    /** By state, in percent of a home's value. */
    propertyTaxRates: { [state: string]: number | string };
    /** What buyers see of the agent in the place of their contact record. */
    zevirAgent: Partial<Record<'name' | 'title' | 'firm' | 'phone' | 'email' | 'photo', string>>;
    zevirQuestionBank: object[];
    /** From which the keys in people's own links are made. */
    personKeySeed: string;
    /** The same of lost computers that this one replaces, by install, as JSON. */
    handedKeySeeds: string;
  }
}
