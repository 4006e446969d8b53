/** The way of a deal; the last two end it. */
export const OPP_STAGES: readonly string[] = ['Prospecting', 'Qualified', 'Proposal', 'Negotiation', 'Customer Commit', 'Closed Won', 'Closed Lost'];
