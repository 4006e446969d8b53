/** The agent as buyers see them. */
export type AgentCard = Record<'name' | 'initials' | 'title' | 'firm' | 'phone' | 'email' | 'photo', string>;
