/** A prompt that the user keeps. Its text may hold `{{company}}`, `{{contact}}`, `{{url}}` and `{{industry}}`. */
export interface SavedPrompt {
  name: string;
  prompt: string;
  webSearch?: boolean;
  showOnContact?: boolean;
  /** The pack that brought it. */
  origin?: string;
  savedAt?: string;
}

/** What the user told the AI about their business. */
export interface AiPersona {
  /** One of the list's roles, or else the role in the user's words. */
  role?: string;
  roleCustom?: string;
  industry?: string;
  companyName?: string;
  customInstructions?: string;
  promptLibrary?: SavedPrompt[];
  /** Reference texts that models are given; only `enabled: false` switches one off. */
  knowledgeLibrary?: { label?: string; content?: string; enabled?: boolean }[];
  /** Whom the user sells to, under the names that the settings had over time. */
  contacts?: string;
  targetPersona?: string;
  targetCustomer?: string;
  valueProp?: string;
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    aiPersona: AiPersona;
  }
}
